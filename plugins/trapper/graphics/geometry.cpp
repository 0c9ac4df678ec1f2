// Matrix and curve arithmetic.
#include "plugins/trapper/graphics/geometry.h"

#include "framework/integers.h"

namespace rip::plugin::trapper {
namespace {

// De Casteljau's construction with a parameter of its own on each level.
GPS_point blossom(const GPS_curve& curve, double t1, double t2, double t3) {
  // Does the arithmetic for boxes, strips, matrices and cubic curves. Matrices follow PostScript,
  // with points as rows, so products apply the left one first. Inverses give nothing when the
  // determinant is exactly zero.
  const GPS_point a = between(curve.start, curve.control1, t1);
  const GPS_point b = between(curve.control1, curve.control2, t1);
  const GPS_point c = between(curve.control2, curve.end, t1);
  // Equal parameters give the point on the curve; mixed ones give control points of its parts. For
  // 0, 0, 1 the result is control1.
  return between(between(a, b, t2), between(b, c, t2), t3);
}

}  // namespace

GPS_bounds GPS_bounds::of(const GPS_box& box) {
  // Cutting to the reach first keeps the numbers within what an int32_t holds. Flooring, unlike
  // truncating, puts -0.5 in pixel -1.
  const GPS_box near = GPS_bbox_intersection(box, kReachBox);
  const auto pixel = [](double v) { return integer_from_double<int32_t>(std::floor(v)); };
  return {pixel(near.x0), pixel(near.y0), pixel(near.x1), pixel(near.y1)};
}

GPS_box GPS_crossing_of(const GPS_strip& one, const GPS_strip& other) {
  constexpr double kSameWay = 0.01;
  const double turn = cross(one.across, other.across);
  // Both directions have unit length, so this is the sine of the angle between them, and 0.01 is a
  // little over half a degree.
  if (std::abs(turn) < kSameWay) return kReachBox;
  GPS_box box;
  for (const double a : {one.from, one.to}) {
    for (const double b : {other.from, other.to}) {
      // The point whose distance along one.across is a and along other.across is b. The four such
      // points are the corners of the common area.
      box.add(turned_left(one.across * b - other.across * a) * (1 / turn));
    }
  }
  return box;
}

GPS_matrix operator*(const GPS_matrix& first, const GPS_matrix& second) {
  const GPS_point x = GPS_dtransform(second, {first.a, first.b});
  const GPS_point y = GPS_dtransform(second, {first.c, first.d});
  // The first shift goes through the second matrix: moving by 10 and then doubling shifts by 20,
  // the other way round by 10.
  const GPS_point origin = GPS_transform(second, first.translation());
  return {x.x, x.y, y.x, y.y, origin.x, origin.y};
}

std::optional<GPS_matrix> GPS_matrix_invert(const GPS_matrix& m) {
  const double det = GPS_matrix_determinant(m);
  if (det == 0) return {};
  const double tx = (m.c * m.ty - m.d * m.tx) / det;
  const double ty = (m.b * m.tx - m.a * m.ty) / det;
  return GPS_matrix{m.d / det, -m.b / det, -m.c / det, m.a / det, tx, ty};
}

std::optional<GPS_point> GPS_idtransform(const GPS_matrix& m, GPS_point p) {
  const double det = GPS_matrix_determinant(m);
  if (det == 0) return {};
  return GPS_point{(m.d * p.x - m.c * p.y) / det, (m.a * p.y - m.b * p.x) / det};
}

std::optional<GPS_point> GPS_itransform(const GPS_matrix& m, GPS_point p) {
  return GPS_idtransform(m, p - m.translation());
}

GPS_box GPS_transform_box(const GPS_matrix& m, const GPS_box& box) {
  GPS_box result;
  // The corners of an empty box lie at the far ends of the number range, and adding them would
  // make a huge box instead.
  if (box.empty()) return result;
  for (const GPS_point corner : box.corners()) result.add(GPS_transform(m, corner));
  return result;
}

GPS_matrix GPSrotatematrix(double degrees) {
  const GPS_point x = heading(degrees * kRadiansPerDegree);
  return {x.x, x.y, -x.y, x.x, 0, 0};
}

GPS_point GPS_curve::at(double t) const {
  const double s = 1 - t;
  return (start * (s * s * s) + end * (t * t * t)) + (control1 * s + control2 * t) * (3 * s * t);
}

GPS_curve GPS_curve::part(double from, double to) const {
  // Each end is computed from one parameter alone, so parts that share a parameter meet exactly.
  return {blossom(*this, from, from, from), blossom(*this, from, from, to),
          blossom(*this, from, to, to), blossom(*this, to, to, to)};
}

GPS_box GPS_curve::box() const {
  GPS_box box = GPS_box::around(start, end);
  box.add(GPS_box::around(control1, control2));
  return box;
}

}  // namespace rip::plugin::trapper
