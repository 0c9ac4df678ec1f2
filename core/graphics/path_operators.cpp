// The operators that build the current path.
#include "core/colour/operands.h"
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {

namespace {

// Operands go only once the path has taken the point.
bool add_point(bool (*add)(Coordinates, ps_point, path_record&), Coordinates how) {
  XyOperands xy;
  // The addition is tried only when both operands could be read; either failure leaves them on the
  // stack.
  if (!get_xy_operands(xy) || !add(how, {xy.x, xy.y}, current_gstate->path)) return false;
  pop_operands(2);
  return true;
}

bool add_curve(Coordinates how) {
  double v[6];
  if (!get_number_operands(v)) return false;
  if (!path_curveto(how, {{v[0], v[1]}, {v[2], v[3]}, {v[4], v[5]}}, current_gstate->path)) {
    return false;
  }
  pop_operands(6);
  return true;
}

}  // namespace

namespace op {

bool newpath() {
  gstate_newpath();
  return true;
}

bool currentpoint() {
  const path_segment* last = current_gstate->path.last_segment;
  // A path without segments has no current point.
  if (!last) return raise_error(PsError::nocurrentpoint);
  const ps_matrix* inverse = ctm_inverse();
  if (!inverse) return raise_error(PsError::undefinedresult);
  // The path holds device coordinates, so the point goes back through the inverse matrix: under a
  // plain scaling by 2, (200, 100) on the device is pushed as 100 and 50. A matrix that cannot be
  // inverted has ended in undefinedresult before this.
  ps_point p = transform_point(last->point(), *inverse);
  if (!push_real(p.x)) return false;
  if (push_real(p.y)) return true;
  // There was room for x but not for y; taking x off again leaves the stack as it was found.
  pop_operands(1);
  return false;
}

bool moveto() {
  return add_point(path_moveto, Coordinates::absolute);
}
bool rmoveto() {
  return add_point(path_moveto, Coordinates::relative);
}
bool lineto() {
  return add_point(path_lineto, Coordinates::absolute);
}
bool rlineto() {
  return add_point(path_lineto, Coordinates::relative);
}
bool curveto() {
  return add_curve(Coordinates::absolute);
}
bool rcurveto() {
  return add_curve(Coordinates::relative);
}
bool closepath() {
  return path_close_subpath(seg_closepath, current_gstate->path);
}

}  // namespace op

}  // namespace rip
