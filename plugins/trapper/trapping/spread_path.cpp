// The graph of a pair. All outlines are cut to the pair's common box before they go in, so a glyph
// on a large shape costs no more than on a small one.
#include "plugins/trapper/trapping/spread_path.h"

#include <ranges>

#include "plugins/trapper/graphics/graph/graph.h"
#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/borders.h"
#include "plugins/trapper/trapping/colour_rules.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"
#include "plugins/trapper/trapping/rims.h"
#include "plugins/trapper/trapping/spread_stroke.h"

namespace rip::plugin::trapper {
namespace {

void veAddPrimToGraph(GPS_PathComp& graph, TrapPathKind kind, const VeCutPrim& prim) {
  for (size_t i = 0; i < prim.outlines.size(); i++) {
    const VeOutline& outline = prim.outlines[i];
    ve_check(GPS_PathCompAddPath(graph, i == 0 ? kind : kind + 1, *outline.path, outline.rule));
  }
}

// Where the edge can be, with room for the pixel by which the program's boxes may be off.
GPS_box CheckIntersection(VePrim& lower, VePrim& upper, const GPS_box& window) {
  const GPS_box both = GPS_bbox_intersection(veClipCPrim(lower).grown(2 * rip_pixel()),
                                             veClipCPrim(upper).grown(2 * rip_pixel()));
  const GPS_box box =
      GPS_bbox_intersection(GPS_bbox_intersection(both, window), kReachBox.grown(-2));
  // Slanted lines have much of their boxes in common, and cross in a small part of that, or not.
  return GPS_bbox_intersection(box, GPS_crossing_of(veStripAround(lower), veStripAround(upper)));
}

// As under the next one of many panels that overlap, with all that lies on them.
bool is_hidden_from(VePrim& lower, VePrim& upper, const GPS_box& box, VeVp& viewport) {
  VePrim* ground = veGrid(viewport).ground_of(upper, box.centre());
  return ground && veIsAbove(*ground, lower, viewport) &&
         veGrid(viewport).area_of(*ground).covers(box.grown(rip_pixel()));
}

// As if there were nothing else on the page.
PathRef edge_of_pair(GPS_PathComp& graph, VePrim& lower, VePrim& upper, const GPS_box& box) {
  // One box for all cuts: it decides how curves are divided, and those that coincide must stay so.
  const GPS_box cut_box = box.grown(1);
  VeCutPrim cut_upper = veCutPrim({&upper}, cut_box);
  if (!cut_upper.has_edges) return GPS_new_path();
  VeCutPrim cut_lower = veCutPrim({&lower}, cut_box);
  if (cut_lower.outlines.empty()) return GPS_new_path();
  for (VeCutPrim* cut : {&cut_lower, &cut_upper}) {
    for (VePrim* prim : {&lower, &upper}) veTrimToStrip(*cut, veStripAround(*prim));
  }

  ve_check(GPS_PathCompAddPath(graph, kBoundingBox, *GPS_box_path(box), FillRule::nonzero));
  veAddPrimToGraph(graph, kLower, cut_lower);
  veAddPrimToGraph(graph, kUpper, cut_upper);
  return ve_checked(GPS_pathcomp_result_path(graph));
}

// What the lower one shows between two others that may go on in each other is less than this many
// pixels, as their outlines were rounded.
constexpr double kRounding = 0.5;

bool may_go_on_in(const VePrim& upper, const VePrim& prim) {
  return vePrimIsIndeterminate(upper) || vePrimIsIndeterminate(prim) || veLookAlike(upper, prim) ||
         (veComesFromPicture(upper) && veComesFromPicture(prim));
}

// Whether what is thin there shows on in others that look like it.
bool goes_on(const PathRef& thin, VePrim& lower, VeVp& viewport) {
  const double rim = kRim * rip_pixel();
  VePageGrid& grid = veGrid(viewport);
  const Vec<VePrim*> near = grid.near(thin, rim);
  return std::ranges::any_of(near, [&](VePrim* twin) {
    if (twin == &lower || !veLookAlike(lower, *twin)) return false;
    VeEdge beside(thin);
    beside.hide_under(grid.area_of(*twin), VeEdge::Sides::right, rim);
    VeEdge shown(beside.hidden());
    for (VePrim* prim : near) {
      if (veIsAbove(*prim, *twin, viewport) && PrimColorShouldObstruct(*prim, *twin, *twin)) {
        shown.hide_under(grid.area_of(*prim), VeEdge::Sides::right, rim);
      }
    }
    return !shown.is_hidden();
  });
}

// The visible edge where neither side is a rim; tips and corners, which are as thin, stay.
PathRef without_rims(const PathRef& edge, VePrim& lower, VePrim& upper,
                     std::span<VePrim* const> obstructors, VeVp& viewport) {
  constexpr size_t kMostCompared = 4'000'000;  // that takes seconds
  const double rim = kRim * rip_pixel();
  if (!veMayHaveRims() || edge->empty() ||
      edge->segments().size() * (obstructors.size() + 1) > kMostCompared) {
    return edge;
  }
  VePageGrid& grid = veGrid(viewport);
  VeEdge open(edge, kShortestRim * rip_pixel()), trial = open;
  const auto hides_some = [&](const VeArea& area) {
    trial.show_all();
    trial.hide_under(area, VeEdge::Sides::left, rim);
    return trial.hidden_length() > 0;
  };
  for (VePrim* prim : obstructors) {
    if (veIsAbove(*prim, upper, viewport) && hides_some(grid.area_of(*prim)) &&
        veHasRim(upper, *prim, viewport)) {
      open.hide_under(grid.area_of(*prim), VeEdge::Sides::left, rim);
    }
  }
  if (veIsContour(upper, viewport)) {
    constexpr double kMostCracks = 0.3;  // outlined tiles have more
    trial.show_all();
    trial.hide_under(grid.area_of(upper), VeEdge::Sides::right, veCrack());
    if (trial.hidden_length() < kMostCracks * veLength(edge))
      open.hide_under(grid.area_of(upper), VeEdge::Sides::right, veCrack());
  }
  if (vePrimIsIndeterminate(lower)) return open.rest();
  trial.show_all();
  trial.hide_without(grid.area_of(lower), VeEdge::Sides::right, rim);
  if (trial.hidden_length() == 0 || !veHasRim(lower, upper, viewport)) return open.rest();
  if (!goes_on(trial.hidden(), lower, viewport)) {
    open.hide_without(grid.area_of(lower), VeEdge::Sides::right, rim);
  }
  return open.rest();
}

PathRef visible_edge(VePrim& lower, VePrim& upper, const GPS_box& window, VeVp& viewport) {
  const GPS_box box = CheckIntersection(lower, upper, window);
  if (box.width() <= 0 || box.height() <= 0 || is_hidden_from(lower, upper, box, viewport)) {
    return GPS_new_path();
  }
  GPS_PathComp graph(kGraphTolerance, GraphMode::select_traps);
  const PathRef edge = edge_of_pair(graph, lower, upper, box);
  if (edge->empty()) return edge;

  const auto obstructors = veGetSpreadObstructingNeutQueue(edge, lower, upper, viewport);
  if (!obstructors) return GPS_new_path();
  VeEdge open(edge);
  const GPS_box near = edge->box().grown(rip_pixel());
  for (VePrim* prim : *obstructors) {
    const bool is_above = veIsAbove(*prim, upper, viewport);
    const VeArea& area = veGrid(viewport).area_of(*prim);
    // The lower primitive is on the right.
    if (!is_above && veClipCPrim(*prim).meets(near) && veHasRim(*prim, upper, viewport)) {
      const VeArea& below = veGrid(viewport).area_of(lower);
      open.hide_under_all(area, VeEdge::Sides::right, kRim * rip_pixel(), [&](GPS_point behind) {
        const VePrim* ground = veGrid(viewport).ground_of(upper, behind);
        return below.contains(behind) && !(ground && veIsAbove(*ground, lower, viewport));
      });
      continue;
    }
    open.hide_under(area, is_above ? VeEdge::Sides::both : VeEdge::Sides::right);
    if (may_go_on_in(upper, *prim) && !veLookAlike(lower, *prim)) {
      open.hide_under(area, VeEdge::Sides::right, kRounding * rip_pixel());
    }
    if (open.is_hidden()) return GPS_new_path();
  }
  if (!RipColour::of(lower).overprints()) {
    return without_rims(open.rest(), lower, upper, *obstructors, viewport);
  }
  for (VePrim* prim : veGrid(viewport).near(edge, 0)) {
    if (!veIsAbove(*prim, upper, viewport) || !veOverprintAlike(*prim, lower)) continue;
    open.hide_under(veGrid(viewport).area_of(*prim), VeEdge::Sides::left);
    if (open.is_hidden()) return GPS_new_path();
  }
  return open.rest();
}

// Without the parts where the spreader's side is black, too, as far as plates may move. The inks
// under a rich black needn't stay back there, and a gap would show in them.
PathRef edge_of_rich_black(const VeSpreadInfo& info, PathRef edge, double reach, VeVp& viewport) {
  const int32_t black = *info.receiver_colour.super_black_separation();
  const VeEdge::Sides side = veSpreaderSide(info);
  VePageGrid& grid = veGrid(viewport);
  Vec<VePrim*> blacks = grid.near(edge, 0);
  std::erase_if(blacks, [&](VePrim* prim) {
    // One that doesn't overprint has hidden the edge.
    return prim == &info.receiver || !veIsAbove(*prim, info.spreader, viewport) ||
           !veGoesOnInBlack(*prim, black) || !RipColour::of(*prim).overprints();
  });
  if (blacks.empty()) return edge;
  Vec<VePrim*> lighter = grid.near(edge, reach);
  std::erase_if(lighter, [&](VePrim* prim) { return !veLightensBlack(*prim, black); });
  VeEdge between_blacks(edge);
  for (VePrim* prim : blacks) {
    between_blacks.show_all();
    between_blacks.hide_unless(VeEdge::Covers::all, grid.area_of(*prim), side, reach);
    for (VePrim* other : lighter) {
      if (between_blacks.is_hidden()) break;
      if (!veIsAbove(*other, *prim, viewport)) continue;
      between_blacks.hide_unless(VeEdge::Covers::nothing, grid.area_of(*other), side, reach);
    }
    if (between_blacks.is_hidden()) continue;
    edge = between_blacks.hidden();
    between_blacks = VeEdge(edge);
  }
  return edge;
}

// Without the parts where solid black lies between the two that overprints the lower one, as far as
// plates may move: that is the neighbour there, and nobody sees the ink under it.
PathRef edge_beside_black(const VeSpreadInfo& info, PathRef edge, double reach, VeVp& viewport) {
  VePageGrid& grid = veGrid(viewport);
  for (VePrim* prim : grid.near(edge, 0)) {
    if (!veIsAbove(*prim, info.lower(), viewport) || !veIsAbove(info.upper(), *prim, viewport) ||
        !veIsBlackOverprint(*prim)) {
      continue;
    }
    VeEdge beside(edge);
    beside.hide_unless(VeEdge::Covers::all, grid.area_of(*prim), VeEdge::Sides::right,
                       kUnderBlack * reach);
    edge = beside.hidden();
  }
  return edge;
}

// Without the ends of shapes that others cover but for a speck.
PathRef without_specks(const PathRef& edge, VePrim& spreader, VeVp& viewport) {
  VePageGrid& grid = veGrid(viewport);
  PathRef rest = GPS_new_path();
  bool has_all = true;
  veForEachChain(edge, [&](const PathRef& chain) {
    const GPS_box box = chain->box();
    if (std::max(box.width(), box.height()) < veSpeck()) {
      constexpr double kFarthest = 5;
      const Vec<VePrim*> near = grid.near(chain, kFarthest * veSpeck());
      const auto has = [&](VePrim& prim, GPS_point way) {
        return grid.area_of(prim).contains(box.centre() + way);
      };
      const auto reaches = [&](GPS_point way) { return has(spreader, way); };
      const auto shows = [&](GPS_point way) {
        for (VePrim* prim : near | std::views::reverse) {
          if (!has(*prim, way)) continue;
          if (veAreNextTo(*prim, spreader)) return true;
          if (PrimColorShouldObstruct(*prim, spreader, spreader)) return false;
        }
        return false;
      };
      if (veIsLoneSpeck(shows, reaches)) {
        has_all = false;
        return;
      }
    }
    rest.make_private().append(*chain);
  });
  return has_all ? edge : rest;
}

}  // namespace

PathRef veGetHiddenEdge(const VeSpreadInfo& info, const GPS_box& window) {
  const GPS_box box = CheckIntersection(info.lower(), info.upper(), window);
  if (box.width() <= 0 || box.height() <= 0) return GPS_new_path();
  GPS_PathComp graph(kGraphTolerance, GraphMode::select_traps);
  return edge_of_pair(graph, info.upper(), info.lower(), box);
}

PathRef FullGetStrokeSpreadPath(const VeSpreadInfo& info, double line_width, VeVp& viewport) {
  const VeBorders* borders = veBorders(viewport);
  return borders ? borders->edge_of_image(info.spreader, info.receiver)
                 : veGetExactEdge(info, line_width, viewport);
}

PathRef veGetExactEdge(const VeSpreadInfo& info, double line_width, VeVp& viewport) {
  const VePathKey key = {.kind = CachedPathKind::spread, .other = &info.spreader};
  const auto make = [&] {
    const GPS_box window = viewport.box.grown(line_width);
    PathRef edge = visible_edge(info.lower(), info.upper(), window, viewport);
    if (line_width / 2 >= kWideTrap) edge = without_specks(edge, info.spreader, viewport);
    return VeOutline{info.reason == SpreadReason::into_rich_black
                         ? edge_of_rich_black(info, edge, line_width / 2, viewport)
                         : edge_beside_black(info, edge, GetSpreadAmount(info), viewport)};
  };
  return veCachedPath(info.receiver, key, make).path;
}

}  // namespace rip::plugin::trapper
