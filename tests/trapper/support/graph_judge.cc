// The judges of the graph.
#include "tests/trapper/support/graph_judge.h"

#include <functional>

#include "plugins/trapper/graphics/graph/boolean.h"
#include "plugins/trapper/graphics/graph/graph.h"
#include "plugins/trapper/trapping/open_edge.h"

namespace rip::plugin::trapper {
namespace {

// Checks the engine's path operations against answers worked out independently from the input
// figures. `apply` runs a set operation, and its result can be judged by winding numbers at sample
// points or by the area in which it differs from Clipper's answer. The two edge judges run the
// graph themselves and hand its open chains to `judge_edges`, with a predicate that says which
// edges belong. The judges return an empty string when they find no fault; those that sample keep
// only the last fault found.
constexpr double kDoubt = 0.001;  // no sample is this near an edge

// Flattens the figure once, so that testing many points costs only a winding count for each.
struct Region {
  explicit Region(const Figure& figure) : rings(figure.rings()), rule(figure.rule) {}
  bool covers(GPS_point p) const { return is_inside(winding_at(rings, p), rule); }

  Rings rings;
  FillRule rule;
};

std::string place(const char* what, GPS_point p) {
  return what + std::string(" at ") + std::to_string(p.x) + ", " + std::to_string(p.y);
}

// Whether the edges near a point all pass through it, so that no sliver hides between two samples.
bool is_clear(const Rings& inputs, GPS_point on, GPS_point aside) {
  for (const Ring& ring : inputs) {
    for (size_t i = 0; i < ring.size(); i++) {
      const double distance = distance_to(ring[i], ring[(i + 1) % ring.size()], on);
      // Up to 1e-9 counts as passing through the point. An edge farther off but within 0.003 could
      // cut between the samples, so the place is dropped.
      if (distance > 1e-9 && distance < 3 * kDoubt) return false;
    }
  }
  // With no inputs both distances are kFar, so every place is accepted; `judge_by_samples` uses
  // this and does its own distance test.
  return distance_to(inputs, on + aside) > kDoubt && distance_to(inputs, on - aside) > kDoubt;
}

// Calls `each(on, left, right)` with places along the edges and a little to each side, as far as
// they are clear of `inputs`.
template <typename Each>
void for_each_edge_sample(const Rings& edges, bool closed, const Rings& inputs, Each each) {
  size_t count = 0;
  for (const Ring& ring : edges) count += ring.size();
  // Thins out large figures: 300 edges give a stride of 6, so about 50 are sampled. The count
  // restarts in each ring, so small rings are still visited.
  const size_t stride = 1 + count / 60;
  for (const Ring& ring : edges) {
    // An open chain has no edge from its last point to its first. Adding to `i` instead of
    // subtracting from the size keeps an empty ring from wrapping around.
    for (size_t i = 0; i + !closed < ring.size(); i += stride) {
      const GPS_point a = ring[i], b = ring[(i + 1) % ring.size()];
      // Also keeps the division below away from zero length.
      if (length(b - a) < 10 * kDoubt) continue;
      // The offset is 0.0015 long, more than kDoubt, so the side points are not themselves too
      // near the edge they came from.
      const GPS_point aside = turned_left(b - a) * (1.5 * kDoubt / length(b - a));
      for (const double t : {0.137, 0.523, 0.871}) {
        const GPS_point on = between(a, b, t);
        if (is_clear(inputs, on, aside)) each(on, on + aside, on - aside);
      }
    }
  }
}

double distance_to_chains(const Rings& chains, GPS_point p) {
  double least = GPS_box::kFar;
  for (const Ring& chain : chains) {
    // Unlike `distance_to` for rings, this adds no closing edge, so a gap in an open chain is not
    // taken for an edge. Closed subpaths lose nothing, as they repeat their first point.
    for (size_t i = 1; i < chain.size(); i++) {
      least = std::min(least, distance_to(chain[i - 1], chain[i], p));
    }
  }
  return least;
}

// `wanted(left, right)`: whether an edge with those places on its sides belongs to the result.
std::string judge_edges(const PathRef& result, const Figure& all,
                        const std::function<bool(GPS_point, GPS_point)>& wanted) {
  if (!result) return "the graph failed";
  const Rings chains = figure_of(*result).rings(), inputs = all.rings();
  std::string fault;
  // First pass: an edge in the result must be wanted with its own left and right, so one that runs
  // backwards is a fault too.
  for_each_edge_sample(chains, false, inputs, [&](GPS_point on, GPS_point left, GPS_point right) {
    if (!wanted(left, right)) fault = place("an edge too many", on);
  });
  // Second pass: a wanted edge must lie on an input edge, so those are searched for gaps in the
  // result. Inputs may run either way, hence both orders of the sides.
  for_each_edge_sample(inputs, true, inputs, [&](GPS_point on, GPS_point left, GPS_point right) {
    if (!wanted(left, right) && !wanted(right, left)) return;
    if (distance_to_chains(chains, on) > kDoubt) fault = place("an edge missing", on);
  });
  return fault;
}

ClipperLib::PolyFillType fill_type(FillRule rule) {
  return rule == FillRule::nonzero ? ClipperLib::pftNonZero : ClipperLib::pftEvenOdd;
}

ClipperLib::Paths clip(ClipperLib::ClipType type, const ClipperLib::Paths& a, FillRule rule_a,
                       const ClipperLib::Paths& b, FillRule rule_b) {
  ClipperLib::Clipper clipper;
  clipper.AddPaths(a, ClipperLib::ptSubject, true);
  clipper.AddPaths(b, ClipperLib::ptClip, true);
  ClipperLib::Paths result;
  clipper.Execute(type, result, fill_type(rule_a), fill_type(rule_b));
  return result;
}

GPS_point point_of(const ClipperLib::IntPoint& p) {
  return {double(p.X) / kClipperUnits, double(p.Y) / kClipperUnits};
}

// `figure` is 0 or 1 and indexes the running windings in `area_of_difference`.
struct Crossing {
  double x;
  int direction;
  size_t figure;
};

void add_crossings(std::vector<Crossing>& crossings, const ClipperLib::Paths& paths, double y,
                   size_t figure) {
  for (const ClipperLib::Path& path : paths) {
    for (size_t i = 0; i < path.size(); i++) {
      const GPS_point a = point_of(path[i]), b = point_of(path[(i + 1) % path.size()]);
      // The same rule for ends on the level as in `winding_at`. It also drops level edges, for
      // which the division below would be by zero. From (0, 0) to (4, 2) at y = 0.5, the crossing
      // is at x = 1 with direction 1.
      if ((a.y <= y) == (b.y <= y)) continue;
      crossings.push_back({between(a, b, (y - a.y) / (b.y - a.y)).x, b.y > a.y ? 1 : -1, figure});
    }
  }
}

}  // namespace

PathRef apply(SetOperation operation, const Figure& a, const Figure& b) {
  // Intersection has its own entry point; the other two operations build a graph with `a` as
  // operand 1 and `b` as operand 2.
  if (operation == SetOperation::intersect) {
    return GPS_intersect_paths(a.path(), a.rule, b.path(), b.rule);
  }
  GPS_PathComp graph(kGraphTolerance,
                     operation == SetOperation::unite ? GraphMode::unite : GraphMode::subtract);
  GPS_PathCompAddPath(graph, 1, *a.path(), a.rule);
  GPS_PathCompAddPath(graph, 2, *b.path(), b.rule);
  return GPS_pathcomp_result_path(graph);
}

std::string judge_by_samples(SetOperation operation, const Figure& a, const Figure& b,
                             const Figure& result) {
  const Region first(a), second(b);
  const Rings inputs = (a + b).rings(), outline = result.rings();
  std::string fault;
  const auto check = [&](GPS_point p) {
    const bool in_a = first.covers(p), in_b = second.covers(p);
    const bool wanted = operation == SetOperation::unite       ? in_a || in_b
                        : operation == SetOperation::intersect ? in_a && in_b
                                                               : in_a && !in_b;
    // The winding must be exactly 1 inside and 0 outside, whatever the result's fill rule, so
    // doubled or reversed contours fail as well. Points within kDoubt of an input edge are let
    // off.
    if (winding_at(outline, p) != int(wanted) && distance_to(inputs, p) > kDoubt) {
      fault = place("a wrong winding", p);
    }
  };
  const GPS_box box = (a + b).box();
  // The steps give 16 by 17 points spread over the joint box. They test the broad areas, while the
  // edge samples below test both sides of the outlines.
  for (double u = 0.013; u < 1; u += 0.0617) {
    for (double v = 0.021; v < 1; v += 0.0593) {
      check({box.x0 + u * box.width(), box.y0 + v * box.height()});
    }
  }
  for_each_edge_sample(inputs, true, {}, [&](GPS_point, GPS_point left, GPS_point right) {
    check(left);
    check(right);
  });
  return fault;
}

std::string judge_by_clipper(SetOperation operation, const Figure& a, const Figure& b,
                             const Figure& result) {
  // Indexed by the enum's value, so the types must keep the order of SetOperation.
  const ClipperLib::ClipType type = std::array{ClipperLib::ctUnion, ClipperLib::ctIntersection,
                                               ClipperLib::ctDifference}[size_t(operation)];
  const double area =
      area_of_difference(clip(type, to_clipper(a.rings()), a.rule, to_clipper(b.rings()), b.rule),
                         to_clipper(result.rings()));
  // Allows for an outline shifted by 0.001 along its whole length, plus a little for tiny results:
  // a perimeter of 400 permits an area of 0.401.
  if (area <= 0.001 * perimeter(result.rings()) + 1e-3) return "";
  return "differs from Clipper by an area of " + std::to_string(area);
}

std::string judge_trap_edges(const Figure& lower, const Figure& upper, const Figure& between,
                             const Figure& above) {
  const Figure all = lower + upper + between + above;
  GPS_PathComp graph(kGraphTolerance, GraphMode::select_traps);
  GPS_PathCompAddPath(graph, kBoundingBox, *GPS_box_path(all.box().grown(1)), FillRule::nonzero);
  GPS_PathCompAddPath(graph, kLower, *lower.path(), lower.rule);
  GPS_PathCompAddPath(graph, kUpper, *upper.path(), upper.rule);
  VeEdge edge(GPS_pathcomp_result_path(graph));
  // Each call hides more of the same edge, so `rest` must be read after both. The sides chosen
  // here have to agree with the predicate below: `between` counts only on the right, `above` on
  // either side.
  const auto hide_under = [&](const Figure& figure, VeEdge::Sides sides) {
    const VeOutline outline = {figure.path(), figure.rule};
    VeArea area;
    area.assign({&outline, 1});
    edge.hide_under(area, sides);
  };
  hide_under(between, VeEdge::Sides::right);
  hide_under(above, VeEdge::Sides::both);
  const Region low(lower), up(upper), mid(between), top(above);
  return judge_edges(edge.rest(), all, [&](GPS_point left, GPS_point right) {
    return up.covers(left) && !up.covers(right) && low.covers(right) && !mid.covers(right) &&
           !top.covers(left) && !top.covers(right);
  });
}

std::string judge_common_edges(const Figure& a, const Figure& b) {
  const Region first(a), second(b);
  // Gives 0 for neither figure, 1 for `a`, 2 for `b` and 3 for both. An edge is wanted with the
  // higher number on its left and something on its right: 3 against 1 qualifies, 2 against 0 does
  // not.
  const auto set_at = [&](GPS_point p) { return first.covers(p) + 2 * second.covers(p); };
  GPS_PathComp graph(kGraphTolerance, GraphMode::overlay);
  GPS_PathCompAddPath(graph, 1, *a.path(), a.rule);
  GPS_PathCompAddPath(graph, 2, *b.path(), b.rule);
  return judge_edges(GPS_pathcomp_common_path(graph), a + b, [&](GPS_point left, GPS_point right) {
    return set_at(left) > set_at(right) && set_at(right) > 0;
  });
}

ClipperLib::Paths to_clipper(const Rings& rings) {
  ClipperLib::Paths paths;
  for (const Ring& ring : rings) {
    ClipperLib::Path& path = paths.emplace_back();
    for (const GPS_point p : ring) {
      // Clipper takes whole numbers, so points are scaled and rounded; `point_of` scales them
      // back.
      path.emplace_back(std::llround(p.x * kClipperUnits), std::llround(p.y * kClipperUnits));
    }
  }
  return paths;
}

// Along level lines: Clipper's own answer is often wrong for outlines that nearly coincide.
double area_of_difference(const ClipperLib::Paths& a, const ClipperLib::Paths& b) {
  constexpr int kLines = 300;
  GPS_box box;
  for (const ClipperLib::Paths* paths : {&a, &b}) {
    for (const ClipperLib::Path& path : *paths) {
      for (const ClipperLib::IntPoint& p : path) box.add(point_of(p));
    }
  }
  double area = 0;
  for (int line = 0; line < kLines && !box.empty(); line++) {
    // Each line stands for a strip one 300th of the box high, and lies inside it rather than on
    // its border.
    const double y = box.y0 + box.height() * (line + 0.4321) / kLines;
    std::vector<Crossing> crossings;
    add_crossings(crossings, a, y, 0);
    add_crossings(crossings, b, y, 1);
    std::ranges::sort(crossings, {}, &Crossing::x);
    int windings[2] = {};
    for (size_t i = 0; i + 1 < crossings.size(); i++) {
      windings[crossings[i].figure] += crossings[i].direction;
      // Between neighbouring crossings the windings are constant, so the gap counts only where
      // exactly one figure covers it, by the nonzero rule. Squares 10 high reaching from x = 0 to
      // 10 and to 11 differ by 1 on each line, which adds up to 10.
      if ((windings[0] != 0) == (windings[1] != 0)) continue;
      area += (crossings[i + 1].x - crossings[i].x) * box.height() / kLines;
    }
  }
  return area;
}

}  // namespace rip::plugin::trapper
