// Curves as straight pieces that stay within a tolerance. Each piece goes to a sink, which takes
// its end point and answers false to stop.
#pragma once

#include <cmath>

#include "core/graphics/paths/path.h"

namespace rip {

// The tolerance in pixels that the next flattening works to; callers set it before each one.
void set_flatness_tolerance(float flatness);
extern float flatness;
extern float squared_tolerance;

// 65536 pieces suffice for every curve that an integer raster can tell from a finer one; without an
// end, curves at huge coordinates would halve until rounding stops them, if ever.
constexpr int kMaxHalvings = 16;
// Curves that leave every raster behind are drawn with 256: there is nothing to see of them but
// where they come from and where they go.
constexpr int kFarHalvings = 8;
constexpr double kFarAway = 1 << 30;

namespace flatten_detail {

// Whether the point is farther than the tolerance from the chord as a segment, not as a line: so
// control points beyond the ends of a straight curve count.
inline bool far_from_chord(ps_point p, ps_point from, ps_point to) {
  double dx = to.x - from.x, dy = to.y - from.y;
  double length2 = dx * dx + dy * dy;
  double px = p.x - from.x, py = p.y - from.y;
  if (length2 >= 1e-5) {
    double t = (px * dx + py * dy) / length2;
    t = t < 0 ? 0 : t > 1 ? 1 : t;
    px -= t * dx;
    py -= t * dy;
  }
  return px * px + py * py > squared_tolerance;
}

template <size_t kCount>
int first_halving(const ps_point (&points)[kCount]) {
  for (ps_point p : points) {
    if (!(std::fabs(p.x) < kFarAway && std::fabs(p.y) < kFarAway)) {
      return kMaxHalvings - kFarHalvings;
    }
  }
  return 0;
}

inline ps_point middle(ps_point p, ps_point q) {
  return {(p.x + q.x) * 0.5, (p.y + q.y) * 0.5};
}

}  // namespace flatten_detail

inline bool cubic_needs_split(const ps_point (&p)[4]) {
  return flatten_detail::far_from_chord(p[1], p[0], p[3]) ||
         flatten_detail::far_from_chord(p[2], p[0], p[3]);
}

template <typename Sink>
[[nodiscard]] bool flatten_cubic(const ps_point (&p)[4], Sink&& sink, int halvings = 0) {
  using flatten_detail::middle;
  if (halvings == 0) halvings = flatten_detail::first_halving(p);
  if (halvings == kMaxHalvings || !cubic_needs_split(p)) return sink(p[3]);
  ps_point p01 = middle(p[0], p[1]), p12 = middle(p[1], p[2]), p23 = middle(p[2], p[3]);
  ps_point left = middle(p01, p12), right = middle(p12, p23), half = middle(left, right);
  return flatten_cubic({p[0], p01, left, half}, sink, halvings + 1) &&
         flatten_cubic({half, right, p23, p[3]}, sink, halvings + 1);
}

// A quadratic whose middle point carries a weight.
template <typename Sink>
[[nodiscard]] bool flatten_conic(const ps_point (&p)[3], double weight, Sink&& sink,
                                 int halvings = 0) {
  using flatten_detail::middle;
  if (halvings == 0) halvings = flatten_detail::first_halving(p);
  if (halvings == kMaxHalvings || !flatten_detail::far_from_chord(p[1], p[0], p[2])) {
    return sink(p[2]);
  }
  double k = 2 / (weight + 1);
  ps_point weighted{weight * p[1].x, weight * p[1].y};
  ps_point left = middle(p[0], weighted), right = middle(p[2], weighted);
  left = {k * left.x, k * left.y};
  right = {k * right.x, k * right.y};
  ps_point half = middle(left, right);
  double half_weight = std::sqrt((weight + 1) / 2);
  return flatten_conic({p[0], left, half}, half_weight, sink, halvings + 1) &&
         flatten_conic({half, right, p[2]}, half_weight, sink, halvings + 1);
}

// The path with every curve replaced by lines. Neighbouring curves' pieces carry the flags 1 and 2
// in turn. `flat` gets the chains and is freed by the caller; false after VMerror, with nothing to
// free. The source must not be empty.
[[nodiscard]] bool flatten_path(const path_record& source, path_record& flat);

}  // namespace rip
