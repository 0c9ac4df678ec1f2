// The operators that make arrays and move objects between them and the operand stack.
#include "core/interp/access.h"
#include "core/interp/elements.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Builds arrays from runs of operands and spreads arrays back over the operand stack. An opening
// bracket only pushes a mark, and the closing one collects what lies above it; packedarray takes a
// count instead and makes a read-only array. In both, operands are popped only after array_of has
// succeeded, and the result then takes the one slot that is left.
constexpr int kLongestArray = 65535;

}  // namespace

namespace op {

bool array() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object& top = operand(0);
  if (!top.is(PsType::integer)) return raise_error(PsError::typecheck);
  if (top.integer < 0) return raise_error(PsError::rangecheck);
  if (top.integer > kLongestArray) return raise_error(PsError::limitcheck);
  return make_array(static_cast<size_t>(top.integer), top);
}

bool leftbracket() {
  return push_operand(ps_mark());
}

bool rightbracket() {
  int count = operands_above_mark();
  if (count < 0) return raise_error(PsError::unmatchedmark);
  if (count > kLongestArray) return raise_error(PsError::limitcheck);
  ps_object result;
  // next points just past the top, so next - count is the object pushed first after the mark. It
  // becomes element 0.
  if (!array_of(operand_stack.next - count, count, ps_tag(PsType::array, kUnlimited), result))
    return false;
  // This uncovers the mark, whose slot the array takes over.
  pop_operands(count);
  operand(0) = result;
  return true;
}

bool packedarray() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  int count = operand(0).integer;
  if (count < 0) return raise_error(PsError::rangecheck);
  if (count > kLongestArray) return raise_error(PsError::limitcheck);
  // The count is an operand itself and can't be one of the elements.
  if (count > operand_count() - 1) return raise_error(PsError::stackunderflow);
  ps_object result;
  // For `a b 2` operand(0) is the 2 and operand(2) is a, the deepest element and the first of the
  // array.
  if (!array_of(&operand(count), count, ps_tag(PsType::packed_array, kReadOnly), result))
    return false;
  pop_operands(count);
  operand(0) = result;
  return true;
}

bool setpacking() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::boolean)) return raise_error(PsError::typecheck);
  vm->packing = operand(0).integer != 0;
  pop_operands(1);
  return true;
}

bool currentpacking() {
  return push_boolean(vm->packing);
}

bool aload() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  // A copy, because the first element soon overwrites this slot.
  ps_object source = operand(0);
  if (!source.is_array()) return raise_error(PsError::typecheck);
  if (!readable(source)) return raise_error(PsError::invalidaccess);
  // An empty array already lies where the result belongs.
  if (source.length == 0) return true;
  // Element 0 reuses the array's slot, so three elements need three pushes: two elements and the
  // array itself.
  operand(0) = source.array[0];
  for (int i = 1; i < source.length; ++i) {
    if (!push_operand(source.array[i])) return false;
  }
  return push_operand(source);
}

bool astore() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object target = operand(0);
  if (!target.is_array()) return raise_error(PsError::typecheck);
  if (!writable(target)) return raise_error(PsError::invalidaccess);
  if (target.length > operand_count() - 1) return raise_error(PsError::stackunderflow);
  // For `a b` and an array of length 2, operand(2) is a and goes to index 0.
  if (!overwrite_elements(target, 0, &operand(target.length), target.length)) return false;
  pop_operands(target.length);
  operand(0) = target;
  return true;
}

}  // namespace op
}  // namespace rip
