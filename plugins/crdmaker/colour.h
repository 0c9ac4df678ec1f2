// Colours as points in space, and the ways between XYZ and L*a*b*.
#pragma once

#include <array>
#include <cmath>

namespace rip::plugin::crdmaker {

// Also the way from one colour to another.
struct Lab {
  double l = 0, a = 0, b = 0;

  double operator[](int axis) const { return axis == 0 ? l : axis == 1 ? a : b; }
  bool operator==(const Lab&) const = default;
};

inline Lab operator+(const Lab& p, const Lab& q) {
  return {p.l + q.l, p.a + q.a, p.b + q.b};
}
inline Lab operator-(const Lab& p, const Lab& q) {
  return {p.l - q.l, p.a - q.a, p.b - q.b};
}
inline Lab operator*(double factor, const Lab& p) {
  return {factor * p.l, factor * p.a, factor * p.b};
}
inline double dot(const Lab& p, const Lab& q) {
  return p.l * q.l + p.a * q.a + p.b * q.b;
}
inline Lab cross(const Lab& p, const Lab& q) {
  return {p.a * q.b - p.b * q.a, p.b * q.l - p.l * q.b, p.l * q.a - p.a * q.l};
}
inline double length(const Lab& p) {
  return std::sqrt(dot(p, p));
}
inline double distance_in_ab(const Lab& p, const Lab& q) {
  return length({0, p.a - q.a, p.b - q.b});
}
inline Lab between(const Lab& from, const Lab& to, double share) {
  return from + share * (to - from);
}

// Lengths and differences up to this count as none.
constexpr double kTiny = 1e-6;

inline Lab unit(const Lab& p) {
  const double size = length(p);
  return size <= kTiny ? Lab() : Lab{p.l / size, p.a / size, p.b / size};
}

struct Xyz {
  double x = 0, y = 0, z = 0;
};

// Cyan, magenta, yellow and black, each from none to full.
using Inks = std::array<double, 4>;
constexpr size_t kYellow = 2, kBlack = 3;

// The white's Y is taken as 1.
Lab xyz_to_lab(const Xyz& colour, const Xyz& white);
Xyz lab_to_xyz(const Lab& colour, const Xyz& white);

// What looks under `destination` as `colour` does under `source`.
Xyz von_kries_adapt(const Xyz& source, const Xyz& colour, const Xyz& destination);
Xyz normalise_white(const Xyz& white);
// Whether colours can be adapted from it and to it.
bool is_usable_white(const Xyz& white);

}  // namespace rip::plugin::crdmaker
