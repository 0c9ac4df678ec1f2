// Curves that programs give as an array of pairs, x0 y0 x1 y1 ...
#pragma once

#include "core/interp/object.h"

namespace rip {

// Null and the empty array are no curve and pass. Otherwise x and y each run one way, and both
// reach into the unit square.
[[nodiscard]] bool calibration_curve_check(const ps_object& curve);
// Straight lines between the pairs, the outer ones going on beyond them. The result lies in the
// unit interval. False when an element isn't a number any more.
[[nodiscard]] bool calibration_curve_evaluate(const ps_object& curve, double x, double& y);

}  // namespace rip
