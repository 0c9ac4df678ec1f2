// The four rules of arithmetic and rounding. Integers stay integers for as long as they fit.
#include <algorithm>
#include <cmath>

#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// The one integer whose negation does not fit: 2147483648 is one more than the largest.
constexpr int32_t kLowest = INT32_MIN;

// Looks at the type alone and so accepts executable integers, which plain_integers turns away.
bool both_integers(const ps_object& a, const ps_object& b) {
  return a.is(PsType::integer) && b.is(PsType::integer);
}

// Everything but two integers whose result fits.
template <typename Function>
bool leave_real(Function function) {
  // The caller must have checked for two operands. The result replaces the lower one, and popping
  // the upper leaves it on top.
  ps_object& a = operand(1);
  const ps_object& b = operand(0);
  if (!a.is_number() || !b.is_number()) return raise_error(PsError::typecheck);
  // Double holds every 32-bit integer exactly, so overflow shows in the value: 2147483647 + 1
  // gives 2147483648.0, which fails the test below and becomes a real.
  double result = function(number_value(a), number_value(b));
  // Executable integers come here too, and stay integers for as long as they fit.
  bool fits = both_integers(a, b) && result >= kLowest && result <= INT32_MAX;
  a = fits ? ps_integer(static_cast<int32_t>(result)) : ps_real(result);
  pop_operands(1);
  return true;
}

// Level 1 programs may divide reals as if they were integers.
bool divide_reals_to_integer(ps_object& a, const ps_object& b) {
  if (!a.is_number() || !b.is_number()) return raise_error(PsError::typecheck);
  double divisor = number_value(b);
  if (divisor == 0) return raise_error(PsError::undefinedresult);
  double quotient = number_value(a) / divisor;
  // Clamped before the cast, because converting a double outside the integer range is undefined.
  // The cast drops the fraction: 7.5 by 2.0 is 3.75 and gives 3, while 1e10 by 1 gives 2147483647.
  a = ps_integer(static_cast<int32_t>(std::clamp(quotient, -2147483648.0, 2147483647.0)));
  pop_operands(1);
  return true;
}

// Shared by the four rounding operators. Only reals are rounded, and they stay reals; integers and
// infinities keep their value and merely lose the executable bit.
template <typename Rounding>
bool round_top(Rounding rounding) {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object& number = operand(0);
  if (!number.is_number()) return raise_error(PsError::typecheck);
  if (number.is(PsType::real)) {
    // Working in double keeps the 0.5 that round adds exact: in single precision the largest value
    // below 0.5 would come out as 1. ps_real also turns a negative zero, as from the ceiling of
    // -0.5, into plain zero.
    number = ps_real(rounding(static_cast<double>(number.real)));
  } else {
    number.set_executable(false);
  }
  return true;
}

}  // namespace

namespace op {

// The common case comes first, and the operands are counted only when it does not apply. That
// needs the slots below the bottom of the stack to be readable and not tagged as plain integers.
bool add() {
  ps_object& a = operand(1);
  const ps_object& b = operand(0);
  int32_t sum;
  if (plain_integers(a, b) && !__builtin_add_overflow(a.integer, b.integer, &sum)) {
    store_whole(a, PsType::integer, sum);
    pop_operands(1);
    return true;
  }
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  return leave_real([](double x, double y) { return x + y; });
}

// The upper operand is taken from the lower: 5 3 sub gives 2. An infinity as the upper operand
// also leaves an infinity, as the infinity object has no sign.
bool sub() {
  ps_object& a = operand(1);
  const ps_object& b = operand(0);
  int32_t difference;
  if (plain_integers(a, b) && !__builtin_sub_overflow(a.integer, b.integer, &difference)) {
    store_whole(a, PsType::integer, difference);
    pop_operands(1);
    return true;
  }
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  // Two infinities would cancel out.
  if (a.is(PsType::infinity) && b.is_number()) return pop();
  return leave_real([](double x, double y) { return x - y; });
}

// 65536 times 65536 is 4294967296, which the overflow check catches, and leave_real then stores it
// as a real.
bool mul() {
  ps_object& a = operand(1);
  const ps_object& b = operand(0);
  int32_t product;
  if (plain_integers(a, b) && !__builtin_mul_overflow(a.integer, b.integer, &product)) {
    store_whole(a, PsType::integer, product);
    pop_operands(1);
    return true;
  }
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  return leave_real([](double x, double y) { return x * y; });
}

// The result is a real even for integers that divide evenly: 6 3 div gives 2.0. Dividing by an
// infinity gives zero, since ps_real flushes so small a quotient.
bool div() {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  ps_object& a = operand(1);
  const ps_object& b = operand(0);
  if (!a.is_number() || !b.is_number()) return raise_error(PsError::typecheck);
  double divisor = number_value(b);
  // Without this test a zero divisor would yield an infinity or a NaN, and ps_real turns both into
  // the infinity object.
  if (divisor == 0) return raise_error(PsError::undefinedresult);
  a = ps_real(number_value(a) / divisor);
  pop_operands(1);
  return true;
}

bool idiv() {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  ps_object& a = operand(1);
  const ps_object& b = operand(0);
  if (!both_integers(a, b)) {
    return vm->language_level == 1 ? divide_reals_to_integer(a, b)
                                   : raise_error(PsError::typecheck);
  }
  // The second case is the only quotient of two integers that does not fit, and the division
  // itself would overflow. Otherwise the quotient is cut towards zero: -7 2 idiv gives -3.
  if (b.integer == 0 || (b.integer == -1 && a.integer == kLowest)) {
    return raise_error(PsError::undefinedresult);
  }
  a = ps_integer(a.integer / b.integer);
  pop_operands(1);
  return true;
}

// The remainder takes the sign of the dividend: -5 3 mod gives -2. Reals are refused at every
// language level, unlike in idiv.
bool mod() {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  ps_object& a = operand(1);
  const ps_object& b = operand(0);
  if (!both_integers(a, b)) return raise_error(PsError::typecheck);
  if (b.integer == 0) return raise_error(PsError::undefinedresult);
  a = ps_integer(b.integer == -1 ? 0 : a.integer % b.integer);  // the machine traps lowest % -1
  pop_operands(1);
  return true;
}

bool neg() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object& a = operand(0);
  // Plain integers are negated in place. Executable ones go on to be rebuilt without that bit, and
  // the lowest integer becomes the real 2147483648. An infinity passes through unchanged.
  if (a.tag == ps_tag(PsType::integer) && a.integer != kLowest) {
    a.integer = -a.integer;
    return true;
  }
  if (!a.is_number()) return raise_error(PsError::typecheck);
  if (a.is(PsType::integer)) {
    a = a.integer == kLowest ? ps_real(2147483648.0) : ps_integer(-a.integer);
  } else if (a.is(PsType::real)) {
    a = ps_real(-a.real);
  }
  return true;
}

bool abs() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object& a = operand(0);
  if (!a.is_number()) return raise_error(PsError::typecheck);
  if (a.is(PsType::integer)) {
    // The std:: is needed, as the operator being defined hides the library function of the same
    // name. The lowest integer has no positive counterpart and becomes a real.
    a = a.integer == kLowest ? ps_real(2147483648.0) : ps_integer(std::abs(a.integer));
  } else if (a.is(PsType::real)) {
    a = ps_real(std::fabs(a.real));
  }
  return true;
}

bool ceiling() {
  return round_top([](double value) { return std::ceil(value); });
}

bool floor() {
  return round_top([](double value) { return std::floor(value); });
}

// Halves go up, not away from zero: 2.5 gives 3, but -2.5 gives -2.
bool round() {
  return round_top([](double value) { return std::floor(value + 0.5); });
}

// Cuts towards zero, so -1.5 gives -1 where floor gives -2.
bool truncate() {
  return round_top([](double value) { return std::trunc(value); });
}

}  // namespace op
}  // namespace rip
