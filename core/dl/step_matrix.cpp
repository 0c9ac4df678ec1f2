/*
 * Extrapolates a run of shapes from its last two boxes, leaving `step` untouched on an error.
 */
#include "core/dl/step_matrix.h"

#include "core/interp/errors.h"

namespace rip {

bool dl_bbox_fit_matrix(const ps_box& current, const ps_box& previous, ps_matrix& step) {
  constexpr double kFlat = 1e-5;
  double width = current.x2 - current.x1, height = current.y2 - current.y1;
  // Negated so that NaN fails too.
  if (!(width >= kFlat && height >= kFlat)) return raise_error(PsError::rangecheck);
  // Widths of 12, then 10 give 2 - 1.2 = 0.8, so 8 comes next.
  double sx = 2 - (previous.x2 - previous.x1) / width;
  double sy = 2 - (previous.y2 - previous.y1) / height;
  double middle_x = (current.x1 + current.x2) / 2, middle_y = (current.y1 + current.y2) / 2;
  step = make_matrix(sx, 0, 0, sy, (1 - sx) * middle_x, (1 - sy) * middle_y);
  return true;
}

}  // namespace rip
