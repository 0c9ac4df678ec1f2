// Interpolation in tables of numbers, for transfer curves.
#include <algorithm>

#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Evaluates curves given as arrays of numbers, with the table on top of the stack and the real
// input below it. One operator searches a list of points, the other computes the position among
// evenly spaced samples, and both interpolate linearly. Elements are checked as they are read, so
// a wrong type in a part that isn't reached raises no error. The operands are replaced only once
// the result is known.
bool check_operands() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& table = operand(0);
  if (!table.is_array() || !operand(1).is(PsType::real)) return raise_error(PsError::typecheck);
  return readable(table) || raise_error(PsError::invalidaccess);
}

bool element(const ps_object& table, int i, double& value) {
  const ps_object& number = table.array[i];
  if (!number.is(PsType::integer) && !number.is(PsType::real)) {
    return raise_error(PsError::typecheck);
  }
  value = number_value(number);
  return true;
}

bool leave_value(double result) {
  pop_operands(1);
  operand(0) = ps_real(result);
  return true;
}

}  // namespace

namespace op {

// The table holds x0 y0 x1 y1 ... with x never falling.
bool abcop() {
  if (!check_operands()) return false;
  const ps_object& table = operand(0);
  double x = operand(1).real;
  // At least two points are needed, and each takes two elements.
  if (table.length < 4 || table.length % 2) return raise_error(PsError::rangecheck);
  double x0 = 0, y0 = 0;
  if (!element(table, 0, x0) || !element(table, 1, y0)) return false;
  if (x < x0) return leave_value(y0);
  for (int i = 2; i < table.length; i += 2) {
    double x1 = 0, y1 = 0;
    if (!element(table, i, x1) || !element(table, i + 1, y1)) return false;
    if (x1 < x0) return raise_error(PsError::rangecheck);
    // With points (0, 0) and (1, 10), x = 0.25 gives 2.5. Equal x values would divide by zero, so
    // the later point's y is taken.
    if (x <= x1) return leave_value(x1 == x0 ? y1 : y0 + (y1 - y0) * (x - x0) / (x1 - x0));
    x0 = x1;
    y0 = y1;
  }
  // Beyond the last point the curve stays at its last y, as it stays at the first y below the
  // first point.
  return leave_value(y0);
}

// The table holds samples from 0 to 1 at equal distances.
bool interpop() {
  if (!check_operands()) return false;
  const ps_object& table = operand(0);
  if (table.length < 2) return raise_error(PsError::rangecheck);
  // Three samples and an input of 0.75 give position 1.5, halfway between samples 1 and 2.
  double position = std::clamp<double>(operand(1).real, 0, 1) * (table.length - 1);
  int i = static_cast<int>(position);
  double low = 0, high = 0;
  if (!element(table, i, low)) return false;
  // An input of 1 lands exactly on the last sample, which has no successor to read.
  if (i == table.length - 1) return leave_value(low);
  if (!element(table, i + 1, high)) return false;
  return leave_value(low + (high - low) * (position - i));
}

}  // namespace op
}  // namespace rip
