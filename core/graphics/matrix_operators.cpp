// The operators that make, read and apply matrices.
#include <cmath>
#include <limits>
#include <numbers>

#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {

namespace {

// Makes matrices, reads and changes the CTM, and transforms points and distances. An operator that
// takes a matrix to fill checks that array before writing and leaves it on the stack as its
// result. translate, scale and rotate work on such an array when one is on top, and on the CTM
// otherwise. Changes to the CTM also have to be noted for whatever was derived from it: translate
// and scale do that here, the others through the functions they call. What jobs see of the CTM
// goes through reported_ctm, and setmatrix converts the other way.
bool needs(int count) {
  return operand_count() >= count || raise_error(PsError::stackunderflow);
}

// The operand as a matrix that may be read.
bool read_matrix(int n, ps_matrix& matrix) {
  if (!object_to_matrix(operand(n), matrix)) return false;
  return readable(operand(n)) || raise_error(PsError::invalidaccess);
}

// An array that a matrix can be written to.
bool check_target(const ps_object& object) {
  if (!object.is(PsType::array)) return raise_error(PsError::typecheck);
  if (object.length != 6) return raise_error(PsError::rangecheck);
  return writable(object) || raise_error(PsError::invalidaccess);
}

bool write_matrix(const ps_object& object, const ps_matrix& matrix) {
  return matrix_to_array(object.array, matrix, object.global());
}

// The array on top receives the matrix and stays.
bool fill_top_matrix(const ps_matrix& matrix) {
  return needs(1) && check_target(operand(0)) && write_matrix(operand(0), matrix);
}

// The array on top takes the place of itself and the `count` operands below it.
void leave_top(int count) {
  // Copied first, because after the pop operand(0) is another slot. With x, y and an array on the
  // stack and a count of 2, the array ends up where x was.
  ps_object top = operand(0);
  pop_operands(count);
  operand(0) = top;
}

bool top_is_array() {
  return operand_count() > 0 && operand(0).is_array();
}

// Angles whose sine and cosine are whole are exact, so that pages turned by a right angle keep
// their edges on pixel boundaries. Beyond the range of integers an angle says nothing; 45 degrees
// show it.
ps_matrix rotation(double angle) {
  // Written as a negation so that NaN gets in as well; it fails the range test below and becomes
  // 45. 450 is reduced to 90, and -90 goes through fmod to 270.
  if (!(angle >= 0 && angle < 360)) {
    if (angle >= -2147483648.0 && angle <= 2147483648.0) {
      angle = std::fmod(angle, 360);
      if (angle < 0) angle += 360;
      if (angle == 360) angle = 0;  // a rounded hair below 0
    } else {
      angle = 45;
    }
  }
  double sine = 0, cosine = 1;
  if (angle == 90) {
    sine = 1, cosine = 0;
  } else if (angle == 180) {
    sine = 0, cosine = -1;
  } else if (angle == 270) {
    sine = -1, cosine = 0;
  } else if (angle != 0) {
    double radians = angle * (std::numbers::pi / 180);
    sine = std::sin(radians), cosine = std::cos(radians);
  }
  // 90 degrees gives [0 1 -1 0 0 0].
  return make_matrix(cosine, sine, -sine, cosine, 0, 0);
}

// translate and scale with a matrix operand: the two numbers go into it as they were given.
bool numbers_to_matrix(int first, int second, const ps_matrix& rest) {
  // The callers have seen an array on top, so this operand exists before the count is checked.
  const ps_object target = operand(0);
  if (!check_target(target) || !needs(3)) return false;
  const ps_object numbers[2] = {operand(2), operand(1)};
  if (!numbers[0].is_number() || !numbers[1].is_number()) return raise_error(PsError::typecheck);
  // Writes the whole matrix first, then puts the two number objects over their elements, so an
  // integer stays an integer: 2 3 matrix scale leaves 2 and 3 at elements 0 and 3.
  if (!write_matrix(target, rest)) return false;
  uint8_t stamp = target.array[0].flags;
  store_element(target.array[first], numbers[0], stamp);
  store_element(target.array[second], numbers[1], stamp);
  leave_top(2);
  return true;
}

// The CTM as jobs see it: without the page base, and in units of the ResolutionFactor.
const ps_matrix* reported_ctm(ps_matrix& buffer) {
  const ps_matrix* ctm = ctm_visible(current_gstate->ctm, buffer);
  if (!ctm) {
    raise_error(PsError::undefinedresult);
    return nullptr;
  }
  return vm->user.ResolutionFactor > 0 ? resolution_factor_apply(*ctm, buffer, true) : ctm;
}

enum class Kind { point, distance };
enum class Direction { forward, inverse };

bool transform_operands(Kind kind, Direction direction) {
  ps_matrix buffer;
  const ps_matrix* matrix;
  // How many operands lie above the two numbers: 1 with a matrix operand, 0 when the CTM is used.
  int below = 0;
  if (top_is_array()) {
    if (!read_matrix(0, buffer) || !needs(3)) return false;
    matrix = &buffer;
    below = 1;
  } else {
    if (!needs(2)) return false;
    matrix = reported_ctm(buffer);
    if (!matrix) return false;
  }
  double v[2];
  if (!get_number_operands(v, below)) return false;
  if (direction == Direction::inverse) {
    // True by address when reported_ctm gave back the CTM itself and not an adjusted copy in the
    // buffer; ctm_inverse holds good for that one alone.
    if (matrix == &current_gstate->ctm) {
      matrix = ctm_inverse();
    } else {
      matrix = matrix_inverse(*matrix, buffer) ? &buffer : nullptr;
    }
    if (!matrix) return raise_error(PsError::undefinedresult);
  }
  ps_point p{v[0], v[1]};
  // A distance ignores the translation: [2 0 0 2 10 10] takes the point 1 1 to 12 12 but the
  // distance 1 1 to 2 2.
  p = kind == Kind::point ? transform_point(p, *matrix) : transform_vector(p, *matrix);
  // Removes the matrix, if any; the results then replace the two numbers in place, so nothing has
  // to be pushed.
  pop_operands(below);
  operand(1) = ps_real(p.x);
  operand(0) = ps_real(p.y);
  return true;
}

}  // namespace

namespace op {

bool matrix() {
  ps_object array;
  if (!make_array(6, array)) return false;
  uint8_t stamp = vm_flags(vm->global);
  // Elements 0 and 3 are 1 and the others 0, which is the identity.
  for (int i = 0; i < 6; ++i) store_element(array.array[i], ps_real(i == 0 || i == 3), stamp);
  return push_operand(array);
}

bool identmatrix() {
  return fill_top_matrix({});
}

bool initmatrix() {
  return initmatrix_core() || raise_error(PsError::undefinedresult);
}

bool defaultmatrix() {
  const gstate_record& gstate = *current_gstate;
  // The null device has the identity as its default matrix, whatever the device parameters hold.
  if (gstate.device_kind == DeviceKind::null_device) return fill_top_matrix({});
  ps_matrix buffer = gstate.device.default_matrix;
  if (vm->user.ResolutionFactor > 0) resolution_factor_apply(buffer, buffer, true);
  return fill_top_matrix(buffer);
}

bool currentmatrix() {
  if (!needs(1) || !check_target(operand(0))) return false;
  ps_matrix buffer;
  const ps_matrix* ctm = reported_ctm(buffer);
  return ctm && write_matrix(operand(0), *ctm);
}

bool setmatrix() {
  ps_matrix m;
  if (!needs(1) || !read_matrix(0, m)) return false;
  // The reverse of the conversion in reported_ctm, so a matrix read by currentmatrix can be set
  // again.
  if (vm->user.ResolutionFactor > 0) resolution_factor_apply(m, m, false);
  if (!set_matrix_core(m, page_base_applies())) return raise_error(PsError::undefinedresult);
  pop_operands(1);
  return true;
}

bool translate() {
  if (top_is_array()) return numbers_to_matrix(4, 5, {});
  XyOperands t;
  if (!get_xy_operands(t)) return false;
  ps_matrix& ctm = current_gstate->ctm;
  // The offset passes through the linear part of the CTM: with [2 0 0 2 10 10], 3 4 translate
  // gives tx 16 and ty 18.
  ps_point moved = transform_vector({t.x, t.y}, ctm);
  ctm.tx += moved.x;
  ctm.ty += moved.y;
  // The text setup stays valid, unlike in scale, because its font matrix leaves out the
  // translation.
  ctm_changes |= kTranslationChanged;
  pop_operands(2);
  return true;
}

bool scale() {
  if (top_is_array()) return numbers_to_matrix(0, 3, {});
  XyOperands s;
  if (!get_xy_operands(s)) return false;
  ps_matrix& ctm = current_gstate->ctm;
  // Bit 1 of the kind covers a and d, bit 2 covers b and c; a pair whose bit is clear is skipped.
  // The kind is worked out again afterwards, since the factors may change it.
  if (ctm.kind & 1) ctm.a *= s.x, ctm.d *= s.y;
  if (ctm.kind & 2) ctm.b *= s.x, ctm.c *= s.y;
  matrix_set_kind(ctm);
  ctm_changes |= kLinearChanged;
  gstate_text_ctm_changed(current_gstate->text);
  pop_operands(2);
  return true;
}

bool rotate() {
  double angle;
  if (top_is_array()) {
    if (!check_target(operand(0)) || !needs(2)) return false;
    if (!get_number_operands({&angle, 1}, 1)) return false;
    if (!write_matrix(operand(0), rotation(angle))) return false;
    leave_top(1);
    return true;
  }
  if (!get_top_number(angle)) return false;
  // A rotation by 0 leaves the CTM and all that was derived from it untouched.
  if (angle != 0) concat_ctm(rotation(angle));
  pop_operands(1);
  return true;
}

bool concat() {
  ps_matrix m;
  if (!needs(1) || !read_matrix(0, m)) return false;
  concat_ctm(m);
  pop_operands(1);
  return true;
}

bool concatmatrix() {
  ps_matrix first, second;
  if (!needs(3)) return false;
  const ps_object target = operand(0);
  // The type and length of the target are judged before the other two matrices are read, but its
  // access after them, which settles the error reported when several operands are wrong.
  if (!target.is(PsType::array)) return raise_error(PsError::typecheck);
  if (target.length != 6) return raise_error(PsError::rangecheck);
  if (!read_matrix(1, second) || !read_matrix(2, first) || !check_target(target)) return false;
  // Both operands are in local copies by now, so the target may be the same array as either of
  // them.
  matrix_mult(first, second, first);
  if (!write_matrix(target, first)) return false;
  leave_top(2);
  return true;
}

bool invertmatrix() {
  ps_matrix m;
  if (!needs(2) || !check_target(operand(0)) || !read_matrix(1, m)) return false;
  // A matrix without an inverse is refused before the target is written, so the array keeps its
  // contents.
  if (!matrix_inverse(m, m)) return raise_error(PsError::undefinedresult);
  if (!write_matrix(operand(0), m)) return false;
  leave_top(1);
  return true;
}

bool transform() {
  return transform_operands(Kind::point, Direction::forward);
}
bool dtransform() {
  return transform_operands(Kind::distance, Direction::forward);
}
bool itransform() {
  return transform_operands(Kind::point, Direction::inverse);
}
bool idtransform() {
  return transform_operands(Kind::distance, Direction::inverse);
}

}  // namespace op

}  // namespace rip
