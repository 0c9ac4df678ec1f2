// A triangle on its way to the device: it is cut to the neighbourhood of the clip, and wherever a
// function jumps.
#include <algorithm>

#include "core/dl/device_operations.h"
#include "core/dl/shading/shade_piece.h"
#include "core/dl/shading/shading_builders.h"

namespace rip {

namespace {

// Convex. Each cut may add a corner: there are four at the clip and two at jumps.
class Polygon {
 public:
  explicit Polygon(shading_params& params) : params_(params) {}

  void add(const shading_vertex& vertex) {
    if (count_ == kMostCorners) return;
    corners_[count_].at = vertex.at;
    std::copy_n(vertex.values, params_.values, corners_[count_++].values);
  }

  // Becomes that part of the other polygon where `inside`, which is linear, is not negative.
  template <typename Inside>
  void cut_from(const Polygon& other, Inside&& inside) {
    count_ = 0;
    for (int i = 0; i < other.count_; ++i) {
      const shading_vertex *a = &other.corners_[i], *b = &other.corners_[(i + 1) % other.count_];
      double from = inside(*a), to = inside(*b);
      if (from >= 0) add(*a);
      if (!(from > 0 && to < 0) && !(from < 0 && to > 0)) continue;
      // Each weight by itself, so that neighbours get the same point and none loses its digits.
      shading_vertex crossing;
      shading_mix_vertices(params_, {to / (to - from), from / (from - to)}, {a, b}, crossing);
      add(crossing);
    }
  }

  // What rounding has left outside, of corners that were at any distance.
  void confine(const ps_box& box) {
    for (shading_vertex& corner : std::span(corners_, size_t(count_))) {
      corner.at = {clip(corner.at.x, {box.x1, box.x2}), clip(corner.at.y, {box.y1, box.y2})};
    }
  }

  bool paint(Interval piece) {
    for (int i = 2; i < count_; ++i) {
      if (!device_ops.shading({{&corners_[0], &corners_[i - 1], &corners_[i]}, piece}, params_)) {
        return false;
      }
    }
    return true;
  }

 private:
  static constexpr int kMostCorners = 10;

  shading_params& params_;
  shading_vertex corners_[kMostCorners];
  int count_ = 0;
};

// With a margin, so that most triangles at the clip's edge stay whole.
void cut_to_clip(Polygon& polygon, const pixel_box& bounds, shading_params& params) {
  constexpr double kMargin = 256;
  const pixel_box& clip = params.clip();
  const ps_box box = {clip.x1 - kMargin, clip.y1 - kMargin, clip.x2 + kMargin, clip.y2 + kMargin};
  if (bounds.x1 > box.x1 && bounds.y1 > box.y1 && bounds.x2 < box.x2 && bounds.y2 < box.y2) return;
  Polygon other(params);
  other.cut_from(polygon, [&](const shading_vertex& v) { return v.at.x - box.x1; });
  polygon.cut_from(other, [&](const shading_vertex& v) { return box.x2 - v.at.x; });
  other.cut_from(polygon, [&](const shading_vertex& v) { return v.at.y - box.y1; });
  polygon.cut_from(other, [&](const shading_vertex& v) { return box.y2 - v.at.y; });
  polygon.confine(box);
}

bool paint_between_jumps(Polygon& polygon, Interval t, shading_params& params) {
  const std::span<const double> jumps = shading_jumps_in(params, 0, t);
  if (jumps.empty()) return polygon.paint(t);
  Polygon above(params), between(params);
  for (size_t i = 0; i <= jumps.size(); ++i) {
    const Interval piece = {i > 0 ? jumps[i - 1] : t.low, i < jumps.size() ? jumps[i] : t.high};
    above.cut_from(polygon, [&](const shading_vertex& v) { return v.values[0] - piece.low; });
    between.cut_from(above, [&](const shading_vertex& v) { return piece.high - v.values[0]; });
    if (!between.paint(piece)) return false;
  }
  return true;
}

}  // namespace

bool shading_triangle(const shading_vertex& a, const shading_vertex& b, const shading_vertex& c,
                      shading_params& params) {
  if (!shading_poll()) return false;
  const pixel_box bounds = triangle_bounds(a.at, b.at, c.at);
  if (pixel_box seen; !intersect(bounds, params.clip(), seen)) return true;
  Polygon polygon(params);
  for (const shading_vertex* corner : {&a, &b, &c}) polygon.add(*corner);
  cut_to_clip(polygon, bounds, params);
  if (params.functions.empty() || params.values > 1) return polygon.paint({-HUGE_VAL, HUGE_VAL});
  const auto [low, high] = std::minmax({a.values[0], b.values[0], c.values[0]});
  return paint_between_jumps(polygon, {low, high}, params);
}

}  // namespace rip
