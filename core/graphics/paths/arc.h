// Arcs of circles, appended to paths as curves.
#pragma once

#include <span>

#include "core/graphics/paths/path.h"

namespace rip {

// How far the control points of a quarter of a circle lie along its tangents: 4/3 (sqrt(2) - 1).
constexpr double kQuarterHandle = 0.5522847498307935;

struct arc_shape {
  ps_point centre;  // user space
  double radius;
  double start;  // radians
  double end;
  bool clockwise;
};

// How an arc is tied to a path that has a current point.
enum class ArcStart {
  line,         // from there to the arc's start
  new_subpath,  // the arc begins one
  here,         // the current point is the arc's start
};
[[nodiscard]] bool path_append_arc(const arc_shape& arc, ArcStart start, path_record& path);

// As arc and arcn take it: centre, radius and two angles.
arc_shape arc_in_degrees(std::span<const double, 5> operands, bool clockwise);
// As arcto takes it: the corner, a point beyond it and the radius. The path has a current point.
[[nodiscard]] bool path_round_corner(std::span<const double, 5> operands, ps_point (&tangents)[2],
                                     path_record& path);

}  // namespace rip
