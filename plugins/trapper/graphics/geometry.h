// Points, boxes, matrices and cubic curves of the graphics library.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <limits>
#include <numbers>
#include <optional>

namespace rip::plugin::trapper {

constexpr double kPi = std::numbers::pi;
constexpr double kRadiansPerDegree = kPi / 180;

// Nothing is drawn or trapped farther from the origin than this: 42 metres at 300 units an inch.
constexpr double kReach = 500000;

// A place, or the way from one to another.
struct GPS_point {
  double x = 0;
  double y = 0;

  bool operator==(const GPS_point&) const = default;
};

inline GPS_point operator+(GPS_point a, GPS_point b) {
  return {a.x + b.x, a.y + b.y};
}
inline GPS_point operator-(GPS_point a, GPS_point b) {
  return {a.x - b.x, a.y - b.y};
}
inline GPS_point operator-(GPS_point a) {
  return {-a.x, -a.y};
}
inline GPS_point operator*(GPS_point a, double factor) {
  return {a.x * factor, a.y * factor};
}
inline double dot(GPS_point a, GPS_point b) {
  return a.x * b.x + a.y * b.y;
}
inline double cross(GPS_point a, GPS_point b) {
  return a.x * b.y - a.y * b.x;
}
inline double squared(GPS_point a) {
  return dot(a, a);
}
inline double length(GPS_point a) {
  return std::sqrt(squared(a));
}
inline GPS_point turned_left(GPS_point a) {
  return {-a.y, a.x};
}
inline GPS_point heading(double angle) {
  return {std::cos(angle), std::sin(angle)};
}
inline double angle_of(GPS_point a) {
  return std::atan2(a.y, a.x);
}
// Exact at both ends.
inline GPS_point between(GPS_point a, GPS_point b, double t) {
  return a * (1 - t) + b * t;
}

// Holds its sides, so boxes that touch meet. A new one is empty.
struct GPS_box {
  static constexpr double kFar = std::numeric_limits<double>::max();

  double x0 = kFar, y0 = kFar, x1 = -kFar, y1 = -kFar;

  static GPS_box around(GPS_point a, GPS_point b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
  }

  bool operator==(const GPS_box&) const = default;
  bool empty() const { return x0 > x1 || y0 > y1; }
  double width() const { return x1 - x0; }
  double height() const { return y1 - y0; }
  GPS_point centre() const { return {(x0 + x1) / 2, (y0 + y1) / 2}; }
  std::array<GPS_point, 4> corners() const { return {{{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}}}; }
  GPS_box grown(double by) const { return {x0 - by, y0 - by, x1 + by, y1 + by}; }
  bool meets(const GPS_box& b) const {
    return x0 <= b.x1 && b.x0 <= x1 && y0 <= b.y1 && b.y0 <= y1;
  }
  bool contains(const GPS_box& b) const {
    return x0 <= b.x0 && b.x1 <= x1 && y0 <= b.y0 && b.y1 <= y1;
  }
  GPS_point nearest(GPS_point p) const {
    return {std::min(std::max(p.x, x0), x1), std::min(std::max(p.y, y0), y1)};
  }
  void add(const GPS_box& b) {
    *this = {std::min(x0, b.x0), std::min(y0, b.y0), std::max(x1, b.x1), std::max(y1, b.y1)};
  }
  void add(GPS_point p) { add(GPS_box{p.x, p.y, p.x, p.y}); }
};

// Whether a few points, and so what lies between them, keep to one side of the box along their
// longest line. The own box of a slanted line covers much that the line is far from.
template <typename Points>
bool GPS_passes_by(const Points& points, const GPS_box& box) {
  GPS_point along;
  for (size_t i = 1; i < points.size(); i++) {
    const GPS_point line = points[i] - points[i - 1];
    if (squared(line) > squared(along)) along = line;
  }
  const GPS_point across = turned_left(along), middle = box.centre();
  const double reach = (std::abs(across.x) * box.width() + std::abs(across.y) * box.height()) / 2;
  const auto beyond = [&](double sign) {
    return std::ranges::all_of(points,
                               [&](GPS_point p) { return sign * dot(across, p - middle) > reach; });
  };
  return beyond(1) || beyond(-1);
}

constexpr GPS_box kReachBox = {-kReach, -kReach, kReach, kReach};

// What lies between two parallel lines. A new one is endless.
struct GPS_strip {
  GPS_point across;  // of unit length
  double from = -HUGE_VAL, to = HUGE_VAL;

  // -1 or 1 beyond one of the lines, else 0.
  int side_of(GPS_point p) const {
    const double at = dot(across, p);
    return (at > to) - (at < from);
  }
};
// Around what both have; endless if they go the same way.
GPS_box GPS_crossing_of(const GPS_strip& one, const GPS_strip& other);

inline GPS_box GPS_bbox_intersection(const GPS_box& a, const GPS_box& b) {
  const GPS_box both = {std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1),
                        std::min(a.y1, b.y1)};
  return both.empty() ? GPS_box() : both;
}

// Whole pixels, the last row and column included. A new one is empty.
struct GPS_bounds {
  int32_t xmin = INT32_MAX, ymin = INT32_MAX, xmax = INT32_MIN, ymax = INT32_MIN;

  // The pixels that a box touches, as far as they are within reach.
  static GPS_bounds of(const GPS_box& box);

  GPS_box box() const { return {double(xmin), double(ymin), double(xmax), double(ymax)}; }
};

// As in PostScript. A new one is the identity.
struct GPS_matrix {
  double a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;

  bool operator==(const GPS_matrix&) const = default;
  GPS_matrix linear() const { return {a, b, c, d, 0, 0}; }
  GPS_point translation() const { return {tx, ty}; }
};

inline GPS_point GPS_dtransform(const GPS_matrix& m, GPS_point p) {
  return {m.a * p.x + m.c * p.y, m.b * p.x + m.d * p.y};
}
inline GPS_point GPS_transform(const GPS_matrix& m, GPS_point p) {
  return GPS_dtransform(m, p) + m.translation();
}
inline double GPS_matrix_determinant(const GPS_matrix& m) {
  return m.a * m.d - m.b * m.c;
}
// What the matrix does to a length, on average.
inline double GPS_matrix_magnification(const GPS_matrix& m) {
  return std::sqrt(std::abs(GPS_matrix_determinant(m)));
}

// `first`, then `second`.
GPS_matrix operator*(const GPS_matrix& first, const GPS_matrix& second);
// These three give nothing for a singular matrix.
std::optional<GPS_matrix> GPS_matrix_invert(const GPS_matrix& m);
std::optional<GPS_point> GPS_itransform(const GPS_matrix& m, GPS_point p);
std::optional<GPS_point> GPS_idtransform(const GPS_matrix& m, GPS_point p);
// Around all four corners.
GPS_box GPS_transform_box(const GPS_matrix& m, const GPS_box& box);

inline GPS_matrix GPStranslatematrix(GPS_point by) {
  return {1, 0, 0, 1, by.x, by.y};
}
inline GPS_matrix GPSscalematrix(double x, double y) {
  return {x, 0, 0, y, 0, 0};
}
GPS_matrix GPSrotatematrix(double degrees);

struct GPS_curve {
  GPS_point start, control1, control2, end;

  GPS_point at(double t) const;
  // Runs backwards when `to` is less than `from`.
  GPS_curve part(double from, double to) const;
  // Of the four points.
  GPS_box box() const;
};

}  // namespace rip::plugin::trapper
