// The operators that build the current path.
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {

namespace {

// Maps are made of these two numbers, so they are read without detours.
bool read_point(ps_point& p) {
  // The short way is for two reals only. Integers, a wrong type or too few operands go through
  // get_xy_operands, which also answers for the failure.
  if (operand_count() >= 2) {
    const ps_object &x = operand(1), &y = operand(0);
    if (x.is(PsType::real) && y.is(PsType::real)) {
      p = {x.real, y.real};
      return true;
    }
  }
  XyOperands xy;
  if (!get_xy_operands(xy)) return false;
  p = {xy.x, xy.y};
  return true;
}

// Operands go only once the path has taken the point.
template <bool (*add)(Coordinates, ps_point, path_record&)>
bool add_point(Coordinates how) {
  ps_point p;
  // A failure in either call leaves both operands on the stack.
  if (!read_point(p) || !add(how, p, current_gstate->path)) return false;
  pop_operands(2);
  return true;
}

bool add_curve(Coordinates how) {
  double v[6];
  if (!get_number_operands(v)) return false;
  // The pairs are the two control points and then the end point, in the order in which they were
  // pushed.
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
  // The path is kept in device space, so the point goes back through the inverse of the matrix in
  // force now. If that matrix changed since the point was set, the user coordinates differ from
  // those given then.
  const path_segment* last = current_gstate->path.last_segment;
  if (!last) return raise_error(PsError::nocurrentpoint);
  const ps_matrix* inverse = ctm_inverse();
  if (!inverse) return raise_error(PsError::undefinedresult);
  ps_point p = transform_point(last->point(), *inverse);
  if (!push_real(p.x)) return false;
  if (push_real(p.y)) return true;
  // There was room for x but not for y: x is taken off again, so a failed call leaves the stack as
  // it was.
  pop_operands(1);
  return false;
}

bool moveto() {
  return add_point<path_moveto>(Coordinates::absolute);
}
bool rmoveto() {
  return add_point<path_moveto>(Coordinates::relative);
}
bool lineto() {
  return add_point<path_lineto>(Coordinates::absolute);
}
bool rlineto() {
  return add_point<path_lineto>(Coordinates::relative);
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
