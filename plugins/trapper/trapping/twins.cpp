// Finding a trap's twins. Most traps have none, and pay only for a look at their neighbours' tints.
#include "plugins/trapper/trapping/twins.h"

#include "plugins/trapper/graphics/graph/graph.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/spread_path.h"
#include "plugins/trapper/trapping/spread_stroke.h"

namespace rip::plugin::trapper {
namespace {

struct Neighbour {
  VePrim* prim;
  bool is_twin;
  bool takes_trap;  // it is on a side of the edge where the trap shows
};

bool is_twin_of(VePrim& prim, VePrim& other, RipColour other_colour) {
  if (!prim.trapping_candidate || prim.takes_no_spread) return false;
  // A trap's colour does not depend on the image, and one image often comes in strips.
  if (vePrimIsIndeterminate(prim) || vePrimIsIndeterminate(other)) {
    return vePrimIsIndeterminate(prim) && vePrimIsIndeterminate(other);
  }
  const RipColour colour = RipColour::of(prim);
  if (!colour.has_same_tints(other_colour) || colour.overprints() || other_colour.overprints()) {
    return false;
  }
  // Letters stand close all the time, and have traps of their own unless they touch.
  return !vePrimText(prim) || !vePrimText(other) || VePrimsZoneIntersect(prim, other);
}

// The bottom one first, the pair included.
Vec<Neighbour> neighbours_in(const GPS_box& box, const VeSpreadInfo& info, VeVp& viewport) {
  Vec<Neighbour> neighbours;
  neighbours.reserve(8);
  for (RipObjectsNear near(box); VePrim* prim = near.next();) {
    if (VeGetPrimZorder(*prim, viewport) < 0) continue;
    const bool is_third = prim != &info.spreader && prim != &info.receiver;
    const bool receives = is_third && is_twin_of(*prim, info.receiver, info.receiver_colour);
    const bool spreads = is_third && is_twin_of(*prim, info.spreader, info.spreader_colour);
    neighbours.push_back({prim, receives || spreads, receives || (spreads && info.centre_line)});
  }
  return neighbours;
}

// The edge of a thin outline is trapped as widely as the fill behind it would be.
double line_width_on(VePrim& twin, const VeSpreadInfo& info) {
  if (info.centre_line) return veSpreadLineWidth(info);
  const VeSpreadInfo with_twin = {info.spreader, twin, false, info.spreader_colour,
                                  info.receiver_colour};
  return std::max(veSpreadLineWidth(info), veSpreadLineWidth(with_twin));
}

// The most that any twin's trap reaches.
double widest_reach(const VeSpreadInfo& info) {
  VePrim plain;
  return line_width_on(plain, info) / 2;
}

Vec<GPS_point> open_ends(const GPS_path& edge) {
  Vec<GPS_point> ends;
  for (GPS_path_walk walk(edge); const GPS_pathelement* element = walk.next();) {
    if (element->kind == SegmentKind::moveto) {
      ends.insert(ends.end(), 2, element->to);
    } else if (element->kind == SegmentKind::closepath) {
      ends.resize(ends.size() - 2);
    } else {
      ends.back() = element->to;
    }
  }
  return ends;
}

// The program's strokes have butt ends, but a tiny ring with round joins is a disc.
PathRef with_round_ends_at_twins(PathRef edge, std::span<const Neighbour> neighbours,
                                 VeVp& viewport) {
  const double tiny = rip_pixel() / 8;
  for (const GPS_point end : open_ends(*edge)) {
    poll_host();
    const GPS_box speck = GPS_box::around(end, end).grown(tiny);
    std::optional<GPS_shape> pixels;
    const auto passes_end = [&](const Neighbour& each) {
      if (!each.is_twin || !veClipCPrim(*each.prim).grown(1).meets(speck)) return false;
      if (!pixels) pixels = vePixelsAlong(GPS_box_path(speck), tiny, speck.grown(1));
      return veOutlineCrosses(veGetClippedPrimPath({each.prim}, viewport).path, *pixels);
    };
    if (std::ranges::any_of(neighbours, passes_end))
      edge.make_private().add_polygon(speck.corners());
  }
  return edge;
}

// The lines and curves of an edge that come near the box.
PathRef part_near(const PathRef& edge, const GPS_box& box) {
  if (box.contains(edge->box())) return edge;
  PathRef part = GPS_new_path();
  const auto add_if_near = [&](const GPS_pathelement& piece) {
    const bool is_curve = piece.kind == SegmentKind::curveto;
    if (!box.meets(is_curve ? piece.curve().box() : GPS_box::around(piece.from, piece.to))) return;
    if (part->empty() || part->current_point() != piece.from) part->moveto(piece.from);
    if (is_curve) return part->curveto(piece.control1, piece.control2, piece.to);
    if (piece.to != piece.from) part->lineto(piece.to);
  };
  std::optional<GPS_pathelement> first;
  for (GPS_path_walk walk(*edge); const GPS_pathelement* element = walk.next();) {
    if (element->kind == SegmentKind::moveto) {
      first.reset();
      continue;
    }
    if (!first) first = *element;
    add_if_near(*element);
    // A ring comes out open, and would lose the join at its start.
    if (element->kind == SegmentKind::closepath) add_if_near(*first);
  }
  return part;
}

// Its edge is empty when the trap does not come near the twin.
VeTwinTrap piece_on(VePrim& twin, const VeSpreadInfo& info, const PathRef& edge) {
  const double line_width = line_width_on(twin, info);
  return {&twin, part_near(edge, veClipCPrim(twin).grown(line_width / 2 + 1)), line_width};
}

// Right only within the box.
VeOutline what_shows(VePrim& twin, std::span<VePrim* const> later, const GPS_box& box,
                     VeVp& viewport) {
  constexpr uint32_t kWhole = 1, kTakenAway = 2;
  const VeOutline whole = veGetClippedPrimPathWithin(twin, box, viewport);
  if (whole.path->empty()) return whole;
  GPS_PathComp graph(kGraphTolerance, GraphMode::subtract);
  ve_check(GPS_PathCompAddPath(graph, kWhole, *whole.path, whole.rule));
  for (VePrim* prim : later) {
    poll_host();
    if (!veClipCPrim(*prim).grown(1).meets(box)) continue;
    const VeOutline cover = veGetClippedPrimPathWithin(*prim, box, viewport);
    if (cover.path->empty()) continue;
    ve_check(GPS_PathCompAddPath(graph, kTakenAway, *cover.path, cover.rule));
  }
  return {ve_checked(GPS_pathcomp_result_path(graph))};
}

// `below` ends with the receiver. The walk goes down until something hides the rest.
void add_twins_below(VeTrapCourse& course, std::span<const Neighbour> below,
                     const VeSpreadInfo& info, const GPS_shape& band, VeVp& viewport) {
  const auto lowest = std::ranges::find_if(below, &Neighbour::takes_trap);
  Vec<VePrim*> later;
  if (info.spreader_is_above) later.push_back(&info.spreader);
  for (auto each = below.end(); each != lowest;) {
    VePrim& prim = *(--each)->prim;
    const VeObstructor entry = {{&prim}, veObstructionArea({&prim}, band, viewport)};
    if (entry.obstruction_area == 0) continue;
    VeTwinTrap piece = each->takes_trap ? piece_on(prim, info, course.edge) : VeTwinTrap();
    if (piece.edge && !piece.edge->empty()) {
      const GPS_box reached = piece.edge->box().grown(piece.line_width / 2 + 3);
      const GPS_box box = GPS_bbox_intersection(reached, veClipCPrim(prim).grown(3));
      piece.shows = what_shows(prim, later, box, viewport);
      if (veOutlineCrosses(piece.shows.path, band)) course.below.push_back(piece);
    }
    if (veHidesAll(entry, band, viewport)) return;
    later.push_back(&prim);
  }
}

PathRef choke_edge(const VeSpreadInfo& info, VeVp& viewport) {
  const double line_width = veSpreadLineWidth(info);
  const GPS_box box = veClipCPrim(info.receiver).grown(line_width / 2);
  PathRef edge = FullGetStrokeSpreadPath(info, line_width, viewport);
  Vec<Neighbour> shape = {{&info.receiver, true, true}};
  for (RipObjectsNear near(box, info.spreader.object); VePrim* prim = near.next();) {
    if (prim == &info.receiver || !veIsAbove(*prim, info.spreader, viewport)) continue;
    if (!is_twin_of(*prim, info.receiver, info.receiver_colour)) continue;
    shape.push_back({prim, true, true});
    const PathRef its_edge = FullGetStrokeSpreadPath({info.spreader, *prim}, line_width, viewport);
    edge.make_private().append(*part_near(its_edge, box.grown(1)));
  }
  return shape.size() > 1 ? with_round_ends_at_twins(edge, shape, viewport) : edge;
}

}  // namespace

PathRef veGetChokeEdge(const VeSpreadInfo& info, VeVp& viewport) {
  const VePathKey key = {.kind = CachedPathKind::choke_edge, .other = &info.spreader};
  return veCachedPath(info.receiver, key, [&] { return VeOutline{choke_edge(info, viewport)}; })
      .path;
}

VeTrapCourse veFollowIntoTwins(const VeSpreadInfo& info, const PathRef& edge, VeVp& viewport) {
  VeTrapCourse course = {edge};
  const double reach = widest_reach(info);
  const GPS_box box = GPS_bbox_intersection(edge->box().grown(reach), viewport.box);
  Vec<Neighbour> neighbours = neighbours_in(box, info, viewport);
  if (std::ranges::none_of(neighbours, &Neighbour::is_twin)) return course;
  course.edge = with_round_ends_at_twins(edge, neighbours, viewport);
  if (std::ranges::none_of(neighbours, &Neighbour::takes_trap)) return course;

  const GPS_shape band = vePixelsAlong(edge, reach, box);
  std::erase_if(neighbours, [&](const Neighbour& each) {
    poll_host();
    return !GPS_shape_meets(band, GPS_bounds::of(veClipCPrim(*each.prim).grown(1)));
  });
  const VePrim& painted_with = info.centre_line ? info.upper() : info.receiver;
  const auto above = std::ranges::find_if(neighbours, [&](const Neighbour& each) {
    return veIsAbove(*each.prim, painted_with, viewport);
  });
  // A centre-line trap is not clipped, and so lies on the twins below as it is.
  if (!info.centre_line) add_twins_below(course, {neighbours.begin(), above}, info, band, viewport);
  for (const Neighbour& each : std::span(above, neighbours.end())) {
    if (!each.takes_trap || veObstructionArea({each.prim}, band, viewport) == 0) continue;
    const VeTwinTrap piece = piece_on(*each.prim, info, course.edge);
    if (!piece.edge->empty()) course.above.push_back(piece);
  }
  return course;
}

}  // namespace rip::plugin::trapper
