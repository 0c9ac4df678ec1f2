// Finding the outer side of each edge, and moving the edge there.
#include "core/separation/trapping/widening.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "core/geometry/vectors.h"

namespace rip {

namespace {

// Where an edge has the inside, as one goes along it on the page.
enum Inside : int8_t { kLeft = -1, kBothSides = 0, kRight = 1, kAsMostOthers = 2 };

struct Edge {
  polygon_point from;
  int32_t dx;
  int32_t dy;
  Inside inside;

  int32_t top() const { return from.y + std::min(dy, 0); }
  int32_t bottom() const { return from.y + std::max(dy, 0); }
};
using Edges = GrowingArray<Edge, 64>;

// One for each point; only that of a lone point has no length.
bool make_edges(std::span<const polygon_point> polygons, Inside inside, Edges& edges) {
  return for_polygons(polygons, [&](std::span<const polygon_point> points) {
    for (size_t i = 0; i < points.size(); ++i) {
      const polygon_point from = points[i], to = points[(i + 1) % points.size()];
      if (!edges.push({from, to.x - from.x, to.y - from.y, inside})) return false;
    }
    return true;
  });
}

// ---------------------------------------------------------------- sides

// A point just beside an edge. Those to its left and right follow each other.
struct Probe {
  ps_point at;
  uint32_t edge;
  int32_t winding;
};
using Probes = GrowingArray<Probe, 128>;

// From and to which share of its way the edge lies near the box; false when it misses that.
bool part_within(const Edge& edge, const pixel_box& box, double& first, double& last) {
  first = 0, last = 1;
  auto keep = [&](double from, double step, double low, double high) {
    if (step == 0) return from >= low && from <= high;
    const double enters = (low - from) / step, leaves = (high - from) / step;
    first = std::max(first, std::min(enters, leaves));
    last = std::min(last, std::max(enters, leaves));
    return first < last;
  };
  return keep(edge.from.x, edge.dx, box.x1 - 0.5, box.x2 + 0.5) &&
         keep(edge.from.y, edge.dy, box.y1 - 0.5, box.y2 + 0.5);
}

// Not in the middle, where regular figures cross themselves. Long edges are looked at several
// times.
bool make_probes(const Edges& edges, const pixel_box& box, Probes& probes) {
  constexpr double kBeside = 1e-4, kLong = 24, kPlaces[] = {0.4142, 0.1132, 0.8713, 0.6519};
  for (uint32_t i = 0; i < edges.size(); ++i) {
    const Edge& edge = edges[i];
    const double length = std::abs(double(edge.dx)) + std::abs(double(edge.dy));
    double first, last;
    if (length == 0 || !part_within(edge, box, first, last)) continue;
    const ps_point left = ps_point{double(edge.dy), -double(edge.dx)} * (kBeside / length);
    for (double place : std::span(kPlaces, length < kLong ? 1 : std::size(kPlaces))) {
      const double share = first + (last - first) * place;
      const ps_point on = {edge.from.x + share * edge.dx, edge.from.y + share * edge.dy};
      if (!probes.push({on + left, i, 0}) || !probes.push({on - left, i, 0})) return false;
    }
  }
  return true;
}

// From the top down, so that each probe meets only the edges on its row.
bool count_windings(const Edges& edges, Probes& probes) {
  GrowingArray<const Edge*, 64> waiting, crossing;
  GrowingArray<Probe*, 128> in_order;
  for (const Edge& edge : edges) {
    if (edge.dy != 0 && !waiting.push(&edge)) return false;
  }
  for (Probe& probe : probes) {
    if (!in_order.push(&probe)) return false;
  }
  std::ranges::sort(waiting, std::greater(), &Edge::top);
  std::ranges::sort(in_order, {}, [](const Probe* probe) { return probe->at.y; });
  for (Probe* probe : in_order) {
    const auto [x, y] = probe->at;
    for (; !waiting.empty() && waiting.back()->top() <= y; waiting.pop()) {
      if (!crossing.push(waiting.back())) return false;
    }
    size_t kept = 0;
    for (const Edge* edge : crossing) {
      if (edge->bottom() <= y) continue;
      crossing[kept++] = edge;
      if (edge->from.x + (y - edge->from.y) * edge->dx / edge->dy < x) {
        probe->winding += edge->dy > 0 ? 1 : -1;
      }
    }
    crossing.truncate(kept);
    if (!trapping_goes_on()) return false;
  }
  return true;
}

// Where two parts of a shape lie against each other their edges stay together: by the even-odd rule
// an overlap would be a hole.
Inside inside_by(int32_t left, int32_t right, FillFlags rule) {
  auto depth = [&](int32_t winding) {
    return rule & kFillEvenOdd ? winding & 1 : std::abs(winding);
  };
  if (depth(left) == depth(right)) return depth(left) ? kBothSides : kAsMostOthers;
  return depth(left) > depth(right) ? kLeft : kRight;
}

bool find_insides(Edges& edges, FillFlags rule, const pixel_box& box, Inside& of_most) {
  Probes probes;
  if (!make_probes(edges, box, probes) || !count_windings(edges, probes)) return false;
  for (size_t i = 0; i < probes.size(); i += 2) {
    Edge& edge = edges[probes[i].edge];
    const Inside here = inside_by(probes[i].winding, probes[i + 1].winding, rule);
    if (here == kAsMostOthers) continue;
    // One that crosses to the other side stays where it is, too.
    edge.inside = edge.inside == kAsMostOthers || edge.inside == here ? here : kBothSides;
  }
  double votes = 0;
  for (const Edge& edge : edges) {
    if (edge.inside != kAsMostOthers) votes += int{edge.inside} * std::hypot(edge.dx, edge.dy);
  }
  of_most = votes < 0 ? kLeft : kRight;
  for (Edge& edge : edges) {
    if (edge.inside == kAsMostOthers) edge.inside = of_most;
  }
  return true;
}

// ---------------------------------------------------------------- moving

// From the centre of a pixel: -1, 0 or 1 in each direction.
struct Corner {
  int x, y;
  bool operator==(const Corner&) const = default;
};

int sign(int32_t value) {
  return (value > 0) - (value < 0);
}

// It is 0 in the direction of a level or upright edge, which any corner on its side will do for.
Corner outwards(const Edge& edge) {
  return {edge.inside * sign(edge.dy), -edge.inside * sign(edge.dx)};
}

class Mover {
 public:
  explicit Mover(Outline& outline) : outline_(outline) {}

  bool polygon(std::span<const Edge> edges) {
    starts_ = true;
    if (edges.size() == 1) {
      const polygon_point pixel = edges[0].from;
      return add(pixel, {-1, -1}) && add(pixel, {1, -1}) && add(pixel, {1, 1}) &&
             add(pixel, {-1, 1});
    }
    const Edge* before = &edges.back();
    for (const Edge& edge : edges) {
      if (!turn(*std::exchange(before, &edge), edge)) return false;
    }
    return true;
  }

 private:
  bool add(polygon_point pixel, Corner corner) {
    constexpr double kOut = 0.5 - kHair;
    const ps_point at = {pixel.x + 0.5 + corner.x * kOut, pixel.y + 0.5 + corner.y * kOut};
    return outline_.push({at, std::exchange(starts_, false)});
  }

  // Within the pixel where two edges meet, from the corner of the one to that of the other.
  bool turn(const Edge& in, const Edge& out) {
    const Corner ahead = {sign(in.dx), sign(in.dy)};
    auto corner_of = [&](const Edge& edge, const Edge& other) {
      const Corner own = outwards(edge), its = outwards(other);
      if (edge.inside == kBothSides) return own;
      return Corner{own.x   ? own.x
                    : its.x ? its.x
                            : ahead.x,
                    own.y   ? own.y
                    : its.y ? its.y
                            : ahead.y};
    };
    const Corner from = corner_of(in, out), to = corner_of(out, in);
    if (!add(out.from, from)) return false;
    const bool opposite = from.x * to.x < 0 && from.y * to.y < 0;
    const bool x_first = (to.x - from.x) * ahead.x + (from.y - to.y) * ahead.y > 0;
    if (opposite && !add(out.from, x_first ? Corner{to.x, from.y} : Corner{from.x, to.y}))
      return false;
    return from == to || add(out.from, to);
  }

  Outline& outline_;
  bool starts_ = true;
};

bool move_edges(std::span<const polygon_point> polygons, const Edges& edges, Inside of_most,
                Outline& outline) {
  Mover mover(outline);
  return for_polygons(polygons, [&](std::span<const polygon_point> points) {
    const size_t first = outline.size();
    if (!mover.polygon({edges.begin() + (points.data() - polygons.data()), points.size()}))
      return false;
    if (of_most == kLeft && points.size() > 1)
      std::reverse(outline.begin() + first + 1, outline.end());
    return true;
  });
}

}  // namespace

bool widen_filled(std::span<const polygon_point> polygons, FillFlags rule, const pixel_box& box,
                  Outline& outline) {
  Edges edges;
  Inside of_most;
  return make_edges(polygons, kAsMostOthers, edges) && find_insides(edges, rule, box, of_most) &&
         move_edges(polygons, edges, of_most, outline);
}

bool widen_clockwise(std::span<const polygon_point> polygons, Outline& outline) {
  Edges edges;
  return make_edges(polygons, kRight, edges) && move_edges(polygons, edges, kRight, outline);
}

}  // namespace rip
