// Guessing how a run of similar shapes goes on.
#pragma once

#include "core/geometry/matrix.h"

namespace rip {

// The matrix that takes a shape with the box `current` to the next one of its run, `previous` being
// the box of the one before: it scales about the middle by as much again. Raises rangecheck for a
// box without any width or height.
[[nodiscard]] bool dl_bbox_fit_matrix(const ps_box& current, const ps_box& previous,
                                      ps_matrix& step);

}  // namespace rip
