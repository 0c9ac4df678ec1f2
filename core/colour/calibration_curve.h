// Curves that programs give as an array of pairs, x0 y0 x1 y1 ...
#pragma once

#include "core/interp/object.h"

namespace rip {

// Null and the empty array are no curve and pass. Otherwise x and y each run one way, and both
// reach into the unit square.
[[nodiscard]] bool calibration_curve_check(const ps_object& curve);

}  // namespace rip
