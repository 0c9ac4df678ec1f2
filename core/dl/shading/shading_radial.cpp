// A radial shading is a fill for each stretch of circles that have one colour.
//
// What such a stretch passes over is the hull of its first and its last circle, less what lies in
// both. The extensions are stretches too: to where the circles have shrunk to a point, or have
// left the clip behind.
//
// Circles are cut into lines at halves, quarters and so on of a turn, whichever arc of them is
// wanted. So neighbours have the same edge, and no more lines are made than the clip can show.
#include <algorithm>
#include <numbers>

#include "core/dl/shading/shading_builders.h"
#include "core/dl/shading/shading_group.h"
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"

namespace rip {

namespace {

constexpr double kPi = std::numbers::pi;

// In device space. Angles count from the direction in which the centres move.
struct Circle {
  ps_point centre;
  ps_point forward, sideways;  // radii

  ps_point at(double angle) const {
    const double c = std::cos(angle), s = std::sin(angle);
    return {centre.x + c * forward.x + s * sideways.x, centre.y + c * forward.y + s * sideways.y};
  }
};

class Outline {
 public:
  explicit Outline(const pixel_box& clip) : clip_(clip) {}

  // Between -pi and 2 pi.
  bool arc(const Circle& circle, Interval angles);
  bool close() {
    open_ = false;
    return path_close_subpath(seg_closepath, path);
  }

  OwnedPath path;

 private:
  bool add(ps_point point);
  bool shows_bulge(ps_point a, ps_point b, double bulge) const;
  bool cut(const Circle& circle, Interval wanted, Interval part, ps_point from, ps_point to,
           double bulge);

  const pixel_box& clip_;
  bool open_ = false;
  int lines_left_ = 1 << 16;  // circles too large for doubles would never get flat
};

bool Outline::add(ps_point point) {
  if (std::exchange(open_, true)) return path_lineto_device(point, path);
  return path_start(point, seg_moveto, path);
}

bool Outline::shows_bulge(ps_point a, ps_point b, double bulge) const {
  constexpr double kFlat = 0.25;
  const double reach = bulge + 2;
  return bulge > kFlat && std::max(a.x, b.x) + reach >= clip_.x1 &&
         std::min(a.x, b.x) - reach <= clip_.x2 && std::max(a.y, b.y) + reach >= clip_.y1 &&
         std::min(a.y, b.y) - reach <= clip_.y2;
}

// Adds the corners that lie within `part` and at its end.
bool Outline::cut(const Circle& circle, Interval wanted, Interval part, ps_point from, ps_point to,
                  double bulge) {
  constexpr double kNarrowest = 1e-9;
  if (part.high <= wanted.low || part.low >= wanted.high) return true;
  if (!shows_bulge(from, to, bulge) || part.high - part.low < kNarrowest || --lines_left_ < 0) {
    return part.high >= wanted.high || add(to);
  }
  const double half = (part.low + part.high) / 2;
  const ps_point middle = circle.at(half);
  return cut(circle, wanted, {part.low, half}, from, middle, bulge / 4) &&
         cut(circle, wanted, {half, part.high}, middle, to, bulge / 4);
}

bool Outline::arc(const Circle& circle, Interval angles) {
  constexpr double kQuarterBulge = kPi * kPi / 32;
  const double radius = std::max(std::hypot(circle.forward.x, circle.sideways.x),
                                 std::hypot(circle.forward.y, circle.sideways.y));
  if (!add(circle.at(angles.low))) return false;
  for (int quarter = -2; quarter < 4; ++quarter) {
    const Interval part = {quarter * kPi / 2, (quarter + 1) * kPi / 2};
    if (!cut(circle, angles, part, circle.at(part.low), circle.at(part.high),
             radius * kQuarterBulge)) {
      return false;
    }
  }
  return add(circle.at(angles.high));
}

// A circle is known by s, which runs from 0 to 1 between the two given ones.
class RadialShading {
 public:
  RadialShading(const shading_axis& axis, shading_params& params)
      : axis_(axis),
        params_(params),
        ctm_(current_gstate->ctm),
        move_{axis.ends[1].x - axis.ends[0].x, axis.ends[1].y - axis.ends[0].y},
        distance_(std::hypot(move_.x, move_.y)),
        growth_(axis.radii[1] - axis.radii[0]) {}

  bool paint();

 private:
  double radius(double s) const { return std::max(axis_.radii[0] + s * growth_, 0.0); }
  Circle circle(double s) const;
  bool outline_of(Interval s, Outline& outline) const;
  bool fill(Interval s, double t) const;
  double extension(int end) const;
  bool paint_rings() const;

  const shading_axis& axis_;
  shading_params& params_;
  const ps_matrix ctm_;
  const ps_point move_;
  const double distance_, growth_;
};

Circle RadialShading::circle(double s) const {
  const double r = radius(s);
  const ps_point forward =
      distance_ > 0 ? ps_point{r * move_.x / distance_, r * move_.y / distance_} : ps_point{r, 0};
  return {transform_point({axis_.ends[0].x + s * move_.x, axis_.ends[0].y + s * move_.y}, ctm_),
          transform_vector(forward, ctm_), transform_vector({-forward.y, forward.x}, ctm_)};
}

bool RadialShading::outline_of(Interval s, Outline& outline) const {
  auto angle = [](double cosine) { return std::acos(clip(cosine, {-1, 1})); };
  const Circle first = circle(s.low), last = circle(s.high);
  if (std::fabs(growth_) >= distance_) {
    return outline.arc(first, {0, 2 * kPi}) && outline.close() && outline.arc(last, {0, 2 * kPi}) &&
           outline.close();
  }
  const double tangent = angle(-growth_ / distance_);
  if (!outline.arc(last, {-tangent, tangent}) ||
      !outline.arc(first, {tangent, 2 * kPi - tangent}) || !outline.close()) {
    return false;
  }
  const double d = (s.high - s.low) * distance_, a = radius(s.low), b = radius(s.high);
  if (a + b <= d) return true;
  const double crossing = (d * d + a * a - b * b) / (2 * d);  // from the first centre
  const double front = angle(crossing / a), back = angle((d - crossing) / b);
  return outline.arc(first, {-front, front}) && outline.arc(last, {kPi - back, kPi + back}) &&
         outline.close();
}

bool RadialShading::fill(Interval s, double t) const {
  Outline outline(params_.clip());
  return s.low == s.high || (outline_of(s, outline) && shading_fill_path(params_, outline.path, t));
}

// By how much s goes on beyond an end.
double RadialShading::extension(int end) const {
  constexpr double kFarEnough = 1e6;  // times the clip, for circles that never quite get past it
  const double growth = end == 0 ? -growth_ : growth_, r = axis_.radii[end];
  const ps_box& box = params_.bounds;
  const ps_point centre = axis_.ends[end];
  const double reach = 2 * (r + std::hypot(std::max(centre.x - box.x1, box.x2 - centre.x),
                                           std::max(centre.y - box.y1, box.y2 - centre.y)));
  const double past =
      reach / std::max(std::fabs(distance_ - growth), std::max(distance_, growth) / kFarEnough);
  return growth < 0 && -growth >= distance_ ? r / -growth
         : growth < 0                       ? std::min(r / -growth, past)
                                            : past;
}

// Steps that come out in the same levels are one ring.
bool RadialShading::paint_rings() const {
  const double travel = distance_ + std::fabs(growth_);
  const double points =
      travel * std::max(length_in_points(ctm_.a, ctm_.b), length_in_points(ctm_.c, ctm_.d));
  const Interval t = params_.domain[0];
  int32_t steps;
  if (!shading_step_count(t, points, params_, steps)) return false;
  auto t_of = [&](int32_t step) { return std::lerp(t.low, t.high, (step + 0.5) / steps); };
  uint16_t ring[kMostComponents], levels[kMostComponents];
  const size_t channels = params_.channels.size();
  int32_t first = 0;
  for (int32_t step = 0; step < steps; ++step) {
    const double at = t_of(step);
    if (!shading_poll() || !shading_levels_at(params_, &at, Side::upper, levels)) return false;
    if (step > 0 && std::equal(levels, levels + channels, ring)) continue;
    if (!fill({double(first) / steps, double(step) / steps}, t_of(first))) return false;
    std::copy_n(levels, channels, ring);
    first = step;
  }
  return fill({double(first) / steps, 1}, t_of(first));
}

bool RadialShading::paint() {
  if (!ctm_inverse()) return raise_error(PsError::undefinedresult);
  if (distance_ == 0 && growth_ == 0) return true;
  const Interval t = params_.domain[0];
  return (!axis_.extend[0] || fill({-extension(0), 0}, t.low)) && paint_rings() &&
         (!axis_.extend[1] || fill({1, 1 + extension(1)}, t.high));
}

}  // namespace

bool shading_radial(const shading_axis& axis, shading_params& params) {
  return (axis.radii[0] == 0 && axis.radii[1] == 0) || RadialShading(axis, params).paint();
}

}  // namespace rip
