// The operators that move whole objects about on the operand stack.
#include <algorithm>

#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {

// Rearranges, copies, counts and drops objects on the operand stack without looking into them.
// operand(0) is the top and higher numbers lie deeper, whereas addresses rise towards the top. The
// operators check count and types before they change anything, so a failed check leaves the
// operands in place. The search for the nearest mark, which gives the number of objects above it
// or -1, serves both `cleartomark` and `counttomark`.
int operands_above_mark() {
  for (int n = 0; n < operand_count(); ++n) {
    if (operand(n).is(PsType::mark)) return n;
  }
  return -1;
}

namespace op {

bool pop() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  pop_operands(1);
  return true;
}

bool exch() {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  std::swap(operand(0), operand(1));
  return true;
}

bool dup() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  return push_operand(operand(0));
}

bool index() {
  int n = operand_count();
  if (n < 1) return raise_error(PsError::stackunderflow);
  ps_object& top = operand(0);
  if (!top.is(PsType::integer)) return raise_error(PsError::typecheck);
  // The unsigned comparison refuses negative indexes too, since they turn into large numbers. With
  // three operands, the index included, 0 and 1 are valid.
  if (static_cast<uint32_t>(top.integer) >= static_cast<uint32_t>(n - 1)) {
    return raise_error(PsError::rangecheck);
  }
  // The index itself still lies on top, so the object it counts to is one deeper. It is
  // overwritten by the copy.
  top = operand(top.integer + 1);
  return true;
}

bool roll() {
  // Every other roll of a program is of three objects by one place.
  if (has_operands(5) && plain_integers(operand(1), operand(0)) && operand(1).integer == 3) {
    // operand(4) is the deepest of the three objects, and `first[1]` and `first[2]` follow it
    // upwards. For a b c, one place up gives c a b and one place down gives b c a.
    ps_object* first = &operand(4);
    ps_object a = first[0], b = first[1], c = first[2];
    if (operand(0).integer == 1) {
      first[0] = c, first[1] = a, first[2] = b;
      pop_operands(2);
      return true;
    }
    if (operand(0).integer == -1) {
      first[0] = b, first[1] = c, first[2] = a;
      pop_operands(2);
      return true;
    }
  }
  int n = operand_count();
  if (n < 2) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer) || !operand(1).is(PsType::integer)) {
    return raise_error(PsError::typecheck);
  }
  int amount = operand(0).integer;
  int count = operand(1).integer;
  if (count < 0 || count > n - 2) return raise_error(PsError::rangecheck);
  pop_operands(2);
  if (count < 2) return true;
  // One addition is enough for small negative amounts: -1 with a count of 4 becomes 3. For -9 it
  // gives -5, then the remainder -1, and finally 3.
  if (amount < 0) amount += count;
  if (amount < 0 || amount >= count) {
    amount %= count;
    if (amount < 0) amount += count;
  }
  if (amount == 0) return true;
  ps_object* end = operand_stack.next;
  // The top `amount` objects move below the others: 1 2 3 4 rolled by 1 becomes 4 1 2 3.
  std::rotate(end - count, end - amount, end);
  return true;
}

bool clear() {
  pop_operands(operand_count());
  return true;
}

bool count() {
  return push_integer(operand_count());
}

bool cleartomark() {
  int above = operands_above_mark();
  if (above < 0) return raise_error(PsError::unmatchedmark);
  // One more than the objects above, so that the mark goes too.
  pop_operands(above + 1);
  return true;
}

bool counttomark() {
  int above = operands_above_mark();
  if (above < 0) return raise_error(PsError::unmatchedmark);
  return push_integer(above);
}

bool mark() {
  return push_operand(ps_mark());
}

bool null() {
  return push_operand(ps_null());
}

}  // namespace op
}  // namespace rip
