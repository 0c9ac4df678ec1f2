// Reckoning with points as vectors.
#pragma once

#include <cmath>

#include "core/geometry/points.h"

namespace rip {

inline ps_point operator+(ps_point a, ps_point b) {
  return {a.x + b.x, a.y + b.y};
}
inline ps_point operator-(ps_point a, ps_point b) {
  return {a.x - b.x, a.y - b.y};
}
inline ps_point operator*(ps_point v, double factor) {
  return {v.x * factor, v.y * factor};
}

inline double dot(ps_point a, ps_point b) {
  return a.x * b.x + a.y * b.y;
}
inline double cross(ps_point a, ps_point b) {
  return a.x * b.y - a.y * b.x;
}
inline double length(ps_point v) {
  return std::sqrt(dot(v, v));
}

// Which of two lies more nearly along a direction, either way: 0 or 1.
inline int more_parallel(ps_point first, ps_point second, ps_point direction) {
  return std::abs(cross(second, direction)) * length(first) <
         std::abs(cross(first, direction)) * length(second);
}

}  // namespace rip
