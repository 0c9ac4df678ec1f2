// Arcs as curves of at most a quarter circle each, split where the circle crosses its axes, and the
// operators that draw them.
#include "core/graphics/paths/arc.h"

#include <cmath>
#include <numbers>

#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {

namespace {

constexpr double kPi = std::numbers::pi;
constexpr double kQuarter = kPi / 2;
constexpr double kNearAngle = 1e-5;
// Further turns paint the same circle again; a path of them would grow without end.
constexpr double kMostTurns = 16;

class ArcPath {
 public:
  ArcPath(const arc_shape& arc, path_record& path)
      : arc_(arc), path_(path), ctm_(current_gstate->ctm), at_(on_circle(arc.start)) {}

  bool begin(ArcStart start) {
    ps_point device = transform_point(at_, ctm_);
    if (!path_.last_segment) return path_moveto(Coordinates::absolute, at_, path_);
    if (start == ArcStart::line) return path_lineto_device(device, path_);
    if (start == ArcStart::new_subpath) return path_moveto_more(device, seg_implicit_moveto, path_);
    return true;
  }

  // A curve of up to a quarter circle that ends at the angle.
  bool piece(double sweep, double end_angle) {
    ps_point end = on_circle(end_angle);
    double t = std::tan(sweep / 2), c = std::cos(sweep / 2);
    // Where the tangents at both ends meet.
    ps_point corner{end.x + t * (end.y - arc_.centre.y), end.y - t * (end.x - arc_.centre.x)};
    double f = 4 * c / (3 * (1 + c));
    return curve({at_.x + f * (corner.x - at_.x), at_.y + f * (corner.y - at_.y)},
                 {end.x + f * (corner.x - end.x), end.y + f * (corner.y - end.y)}, end);
  }

  // A whole quarter from one axis to the next; `r` is the radius to where it starts, then to where
  // it ends.
  bool quarter(ps_point& r, double sign) {
    ps_point next{-sign * r.y, sign * r.x};
    ps_point end{arc_.centre.x + next.x, arc_.centre.y + next.y};
    ps_point control{at_.x + kQuarterHandle * next.x, at_.y + kQuarterHandle * next.y};
    if (!curve(control, {end.x + kQuarterHandle * r.x, end.y + kQuarterHandle * r.y}, end)) {
      return false;
    }
    r = next;
    return true;
  }

 private:
  ps_point on_circle(double angle) const {
    return {arc_.centre.x + arc_.radius * std::cos(angle),
            arc_.centre.y + arc_.radius * std::sin(angle)};
  }

  bool curve(ps_point control1, ps_point control2, ps_point end) {
    at_ = end;
    return path_append_curve({transform_point(control1, ctm_), transform_point(control2, ctm_),
                              transform_point(end, ctm_)},
                             path_);
  }

  const arc_shape& arc_;
  path_record& path_;
  const ps_matrix ctm_;
  ps_point at_;  // where the arc has got to
};

}  // namespace

bool path_append_arc(const arc_shape& given, ArcStart start, path_record& path) {
  arc_shape arc = given;
  if (!std::isfinite(arc.start) || !std::isfinite(arc.end)) {
    return raise_error(PsError::undefinedresult);
  }
  double sign = arc.clockwise ? -1 : 1;
  // The end lies ahead of the start by less than a turn more than it was given.
  double ahead = sign * (arc.end - arc.start);
  if (ahead < 0) {
    ahead = std::fmod(ahead, 2 * kPi);
    ahead = ahead < -1e-9 ? ahead + 2 * kPi : 0;  // whole turns back end where they start
  }
  if (ahead > kMostTurns * 2 * kPi) ahead = std::fmod(ahead, 2 * kPi) + kMostTurns * 2 * kPi;
  double remaining = ahead;

  ArcPath out(arc, path);
  if (!out.begin(start)) return false;
  if (remaining < kNearAngle || arc.radius == 0) return true;

  // The first axis met on the way.
  double angle = arc.start;
  double axis = std::trunc(angle / kQuarter) * kQuarter;
  if (sign * (angle - axis) > kNearAngle) axis += sign * kQuarter;
  double step = std::fabs(axis - angle);
  if (step < remaining) {
    remaining -= step;
    angle = axis;
    if (step > kNearAngle && !out.piece(sign * step, angle)) return false;
    ps_point radius{arc.radius * std::cos(angle), arc.radius * std::sin(angle)};
    for (; remaining + kNearAngle >= kQuarter; remaining -= kQuarter) {
      if (!out.quarter(radius, sign)) return false;
      angle += sign * kQuarter;
    }
  }
  return remaining <= kNearAngle || out.piece(sign * remaining, angle + sign * remaining);
}

arc_shape arc_in_degrees(std::span<const double, 5> v, bool clockwise) {
  constexpr double kDegree = kPi / 180;
  return {{v[0], v[1]}, v[2], v[3] * kDegree, v[4] * kDegree, clockwise};
}

// ---------------------------------------------------------------- operators

namespace {

bool arc_operator(bool clockwise) {
  double v[5];
  if (!get_number_operands(v)) return false;
  if (!path_append_arc(arc_in_degrees(v, clockwise), ArcStart::line, current_gstate->path))
    return false;
  pop_operands(5);
  return true;
}

struct Corner {
  ps_point from;  // the current point
  ps_point p1;    // the corner itself
  ps_point p2;
  double radius;
};

ps_point unit(ps_point v) {
  double length = std::hypot(v.x, v.y);
  return {v.x / length, v.y / length};
}

// Rounds the corner and tells where the circle touches the two lines.
bool round_corner(const Corner& corner, ps_point (&tangents)[2], path_record& path) {
  auto [from, p1, p2, r] = corner;
  if ((from.x == p1.x && from.y == p1.y) || (p1.x == p2.x && p1.y == p2.y)) {
    return raise_error(PsError::undefinedresult);
  }
  ps_point u = unit({from.x - p1.x, from.y - p1.y});
  ps_point v = unit({p2.x - p1.x, p2.y - p1.y});
  double cross = v.x * u.y - v.y * u.x;
  if (!(std::fabs(cross) >= kNearAngle)) {
    tangents[0] = tangents[1] = p1;
    return path_lineto(Coordinates::absolute, p1, path);
  }
  double s = cross < 0 ? -1 : 1;
  ps_point b = unit({u.x + v.x, u.y + v.y});
  double k = s * (b.x * u.y - b.y * u.x);  // the sine of half the corner's angle
  ps_point centre{p1.x + r / k * b.x, p1.y + r / k * b.y};
  ps_point t1{centre.x - s * r * u.y, centre.y + s * r * u.x};
  ps_point t2{centre.x + s * r * v.y, centre.y - s * r * v.x};
  tangents[0] = t1;
  tangents[1] = t2;
  bool here = std::fabs(t1.x - from.x) < kNearAngle && std::fabs(t1.y - from.y) < kNearAngle;
  if (vm->user.AdobeArct) {
    if (!here && !path_lineto(Coordinates::absolute, t1, path)) return false;
    double g = 4 * k / (3 * (k + 1));
    return path_curveto(Coordinates::absolute,
                        {{t1.x + g * (p1.x - t1.x), t1.y + g * (p1.y - t1.y)},
                         {t2.x + g * (p1.x - t2.x), t2.y + g * (p1.y - t2.y)},
                         t2},
                        path);
  }
  double start = std::atan2(t1.y - centre.y, t1.x - centre.x);
  if (start < 0) start += 2 * kPi;
  double sweep = kPi - 2 * std::asin(k);
  arc_shape arc{centre, r, start, cross >= 0 ? start + sweep : start - sweep, cross < 0};
  return path_append_arc(arc, here ? ArcStart::here : ArcStart::line, path);
}

bool corner_operator(bool push_tangents) {
  path_record& path = current_gstate->path;
  if (!path.last_segment) return raise_error(PsError::nocurrentpoint);
  double v[5];
  if (!get_number_operands(v)) return false;
  ps_point tangents[2] = {};
  if (!path_round_corner(v, tangents, path)) return false;
  pop_operands(push_tangents ? 1 : 5);
  if (!push_tangents) return true;
  operand(3) = ps_real(tangents[0].x);
  operand(2) = ps_real(tangents[0].y);
  operand(1) = ps_real(tangents[1].x);
  operand(0) = ps_real(tangents[1].y);
  return true;
}

}  // namespace

bool path_round_corner(std::span<const double, 5> v, ps_point (&tangents)[2], path_record& path) {
  const ps_matrix* inverse = ctm_inverse();
  if (!inverse) return raise_error(PsError::undefinedresult);
  ps_point from = transform_point(path.last_segment->point(), *inverse);
  return round_corner({from, {v[0], v[1]}, {v[2], v[3]}, v[4]}, tangents, path);
}

namespace op {

bool arc() {
  return arc_operator(false);
}
bool arcn() {
  return arc_operator(true);
}
bool arct() {
  return corner_operator(false);
}
bool arcto() {
  return corner_operator(true);
}

}  // namespace op

}  // namespace rip
