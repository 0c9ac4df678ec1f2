// The graph of a pair. All outlines are cut to the pair's common box before they go in, so a glyph
// on a large shape costs no more than on a small one.
#include "plugins/trapper/trapping/spread_path.h"

#include "plugins/trapper/graphics/graph/graph.h"
#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/obstructors.h"

namespace rip::plugin::trapper {
namespace {

// A primitive and its croppers within a box.
struct CutPrim {
  Vec<VeOutline> outlines;  // it shows where all of them cover; empty when that is nowhere
  bool has_edges = false;
};

// Hatching is long lines under a small clip: nearly all their crossings lie beyond this.
GPS_box where_it_may_show(VePart part, GPS_box box) {
  const auto narrow = [&](const VeOutline& outline) {
    box = GPS_bbox_intersection(box, outline.path->box().grown(1));
    return !box.empty();
  };
  if (narrow(VeGetPrimPath(part))) veForEachCropper(*part.prim, narrow);
  return box;
}

CutPrim cut_to(VePart part, const GPS_box& box) {
  const GPS_box window = where_it_may_show(part, box);
  CutPrim result;
  const auto add = [&](const VeOutline& outline) {
    const GPS_cut cut = GPS_trim_path(outline.path, window, box);
    if (cut.has_edges || result.outlines.empty())
      result.outlines.push_back({cut.path, outline.rule});
    result.has_edges |= cut.has_edges;
    return !cut.covers_nothing(outline.rule);
  };
  if (!add(VeGetPrimPath(part)) || !veForEachCropper(*part.prim, add)) return {};
  return result;
}

void veAddPrimToGraph(GPS_PathComp& graph, TrapPathKind kind, const CutPrim& prim) {
  for (size_t i = 0; i < prim.outlines.size(); i++) {
    const VeOutline& outline = prim.outlines[i];
    ve_check(GPS_PathCompAddPath(graph, i == 0 ? kind : kind + 1, *outline.path, outline.rule));
  }
}

void veAddObstructors(GPS_PathComp& graph, const VeObstructorQueue& queue, const VePrim& upper,
                      const GPS_box& box, VeVp& viewport) {
  for (const TrapPathKind kind : {kBetween, kAbove}) {
    for (const VeObstructor& entry : queue) {
      if (veIsAbove(*entry.part.prim, upper, viewport) != (kind == kAbove)) continue;
      veAddPrimToGraph(graph, kind, cut_to(entry.part, box));
    }
  }
}

// Where the edge can be, with room for the pixel by which the program's boxes may be off.
GPS_box CheckIntersection(VePrim& lower, VePrim& upper, const GPS_box& window) {
  const GPS_box both = GPS_bbox_intersection(veClipCPrim(lower).grown(2 * rip_pixel()),
                                             veClipCPrim(upper).grown(2 * rip_pixel()));
  return GPS_bbox_intersection(GPS_bbox_intersection(both, window), kReachBox.grown(-2));
}

// As if there were nothing else on the page.
PathRef edge_of_pair(GPS_PathComp& graph, VePrim& lower, VePrim& upper, const GPS_box& box) {
  // One box for all cuts: it decides how curves are divided, and those that coincide must stay so.
  const GPS_box cut_box = box.grown(1);
  const CutPrim cut_upper = cut_to({&upper}, cut_box);
  if (!cut_upper.has_edges) return GPS_new_path();
  const CutPrim cut_lower = cut_to({&lower}, cut_box);
  if (cut_lower.outlines.empty()) return GPS_new_path();

  ve_check(GPS_PathCompAddPath(graph, kBoundingBox, *GPS_box_path(box), FillRule::nonzero));
  veAddPrimToGraph(graph, kLower, cut_lower);
  veAddPrimToGraph(graph, kUpper, cut_upper);
  return ve_checked(GPS_pathcomp_result_path(graph));
}

PathRef visible_edge(VePrim& lower, VePrim& upper, const GPS_box& window, VeVp& viewport) {
  const GPS_box box = CheckIntersection(lower, upper, window);
  if (box.width() <= 0 || box.height() <= 0) return GPS_new_path();
  GPS_PathComp graph(kGraphTolerance, GraphMode::select_traps);
  const PathRef edge = edge_of_pair(graph, lower, upper, box);
  if (edge->empty()) return edge;

  const auto obstructors = veGetSpreadObstructingNeutQueue(edge, lower, upper, viewport);
  if (!obstructors) return GPS_new_path();
  if (obstructors->empty()) return edge;
  veAddObstructors(graph, *obstructors, upper, box.grown(1), viewport);
  return ve_checked(GPS_pathcomp_result_path(graph));
}

}  // namespace

PathRef veGetHiddenEdge(const VeSpreadInfo& info, const GPS_box& window) {
  const GPS_box box = CheckIntersection(info.lower(), info.upper(), window);
  if (box.width() <= 0 || box.height() <= 0) return GPS_new_path();
  GPS_PathComp graph(kGraphTolerance, GraphMode::select_traps);
  return edge_of_pair(graph, info.upper(), info.lower(), box);
}

PathRef FullGetStrokeSpreadPath(const VeSpreadInfo& info, double line_width, VeVp& viewport) {
  const VePathKey key = {.kind = CachedPathKind::spread, .other = &info.spreader};
  const auto make = [&] {
    const GPS_box window = viewport.box.grown(line_width);
    return VeOutline{visible_edge(info.lower(), info.upper(), window, viewport)};
  };
  return veCachedPath(info.receiver, key, make).path;
}

}  // namespace rip::plugin::trapper
