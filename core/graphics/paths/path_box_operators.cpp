// The operators that work on the current path as a whole: its box, its curves, its direction.
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip::op {

// Carries out operators on the path of the current graphics state. pathbbox takes the device box
// back to user space through the inverse CTM, setbbox declares a box, and flattenpath and
// reversepath change the path itself. Operands are popped and old chains freed only after the
// steps that can fail have succeeded.
bool pathbbox() {
  path_record& path = current_gstate->path;
  if (!path.last_segment) return raise_error(PsError::nocurrentpoint);
  const ps_matrix* inverse = ctm_inverse();
  if (!inverse) return raise_error(PsError::undefinedresult);
  ps_box box = bbox_transform(path_bbox(path, kBboxLanguage), *inverse);
  int pushed = 0;
  for (double v : {box.x1, box.y1, box.x2, box.y2}) {
    if (!push_real(v)) {
      // Takes back the numbers that went in before the failure, so the operator leaves no partial
      // box on the stack.
      pop_operands(pushed);
      return false;
    }
    ++pushed;
  }
  return true;
}

bool setbbox() {
  double v[4];
  if (!get_number_operands(v) ||
      !path_declare_box({v[0], v[1], v[2], v[3]}, current_gstate->path)) {
    return false;
  }
  pop_operands(4);
  return true;
}

bool flattenpath() {
  path_record& path = current_gstate->path;
  if (!path.has_curves) return true;
  set_flatness_tolerance(current_gstate->line.flatness);
  path_record flat = path;
  if (!flatten_path(path, flat)) return false;
  // `flat` began as a copy that shares these chains, so they may go only once flattening has
  // succeeded; until then the current path must stay usable.
  path_free(path.first_subpath);
  path = flat;
  return true;
}

bool reversepath() {
  path_record& path = current_gstate->path;
  if (!path.last_segment) return true;
  // The last subpath comes out open again, and ends where it began.
  if (!path_close_subpath(seg_implicit_close, path)) return false;
  path_reverse(path);
  if (path.last_segment->type == seg_implicit_close) path_remove_last_segment(path);
  return true;
}

}  // namespace rip::op
