// Reading rectangle operands. Coordinates given as PostScript numbers count in single precision,
// which decides pixels.
#include "core/graphics/rect_operands.h"

#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operands.h"
#include "core/interp/stack.h"

namespace rip {

namespace {

// Only integers and reals pass; anything else is a typecheck. The cast narrows to float and the
// assignment widens again, so 0.1 is stored as about 0.1000000015.
bool single(const ps_object& number, double& value) {
  if (!number.is(PsType::integer) && !number.is(PsType::real)) {
    return raise_error(PsError::typecheck);
  }
  value = static_cast<float>(number_value(number));
  return true;
}

bool read_rectangle(const ps_object& x, const ps_object& y, const ps_object& width,
                    const ps_object& height, user_rectangle& r) {
  return single(x, r.x) && single(y, r.y) && single(width, r.width) && single(height, r.height);
}

}  // namespace

// The array is flat, four numbers to a rectangle: 8 elements make 2 rectangles, 6 are a typecheck,
// and none give an empty list without an error. `rectangles_` is set last, so `rectangles()` may
// be used only after success.
bool RectOperands::read_array(const ps_object& array) {
  if (!readable(array)) return raise_error(PsError::invalidaccess);
  if (array.length % 4 != 0) return raise_error(PsError::typecheck);
  count_ = array.length / 4;
  many_ = pool_array<user_rectangle>(mm_pool_temp, count_);
  // A null result counts as failure only when something was asked for.
  if (count_ > 0 && !many_) return raise_error(PsError::VMerror);
  for (size_t i = 0; i < count_; ++i) {
    const ps_object* four = array.array + 4 * i;
    if (!read_rectangle(four[0], four[1], four[2], four[3], many_[i])) return false;
  }
  rectangles_ = many_.get();
  return true;
}

bool RectOperands::read(bool matrix_allowed) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  int top = 0;
  // The matrix is looked for first because it is an array too, and its six elements would fail as
  // rectangles.
  if (matrix_allowed && is_matrix_object(operand(0))) {
    if (!object_to_matrix(operand(0), matrix_)) return false;
    has_matrix_ = true;
    top = 1;
    if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  }
  operands_ = top + 1;
  const ps_object& object = operand(top);
  if (object.is_array()) return read_array(object);
  if (object.is(PsType::string) || object.is(PsType::long_string)) {
    number_list numbers;
    if (!read_number_string(object, 4, numbers)) return false;
    count_ = numbers.count / 4;
    many_ = pool_array<user_rectangle>(mm_pool_temp, count_);
    if (count_ > 0 && !many_) return raise_error(PsError::VMerror);
    for (size_t i = 0; i < count_; ++i) {
      // These values are stored as they were decoded, without going through `single`.
      const double* four = &numbers.values[4 * i];
      many_[i] = {four[0], four[1], four[2], four[3]};
    }
    rectangles_ = many_.get();
    return true;
  }
  if (!object.is(PsType::integer) && !object.is(PsType::real)) {
    return raise_error(PsError::typecheck);
  }
  // The height lies on top and x deepest: for `1 2 30 40`, `operand(top)` is 40 and `operand(top +
  // 3)` is 1.
  if (operand_count() < top + 4) return raise_error(PsError::stackunderflow);
  operands_ = top + 4;
  count_ = 1;
  return read_rectangle(operand(top + 3), operand(top + 2), operand(top + 1), operand(top), one_);
}

// Kept apart from reading, so that an operator that fails leaves its operands on the stack.
void RectOperands::pop() const {
  pop_operands(operands_);
}

}  // namespace rip
