// Numbers and matrices as operators read them.
#include "core/interp/operands.h"

#include <zlib.h>

#include <limits>

#include "core/interp/errors.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Raises nothing, so that a mere test can use it too. On failure the value is left alone, but
// is_integer has been set.
bool read_number(double& value, bool& is_integer, const ps_object& object) {
  is_integer = object.is(PsType::integer);
  switch (object.type()) {
    case PsType::integer:
      value = object.integer;
      return true;
    case PsType::real:
      value = object.real;
      return true;
    case PsType::infinity:
      value = kInfinityValue;
      return true;
    default:
      return false;
  }
}

// Hands the error back instead of raising it: object_to_matrix raises it, is_matrix_object drops
// it.
PsError read_matrix(const ps_object& object, ps_matrix& matrix) {
  if (!object.is_array()) return PsError::typecheck;
  if (object.length != 6) return PsError::rangecheck;
  // Collected here first, so that a bad element leaves the caller's matrix untouched.
  double values[6];
  bool is_integer;
  for (int i = 0; i < 6; ++i) {
    if (!read_number(values[i], is_integer, object.array[i])) return PsError::typecheck;
  }
  matrix = make_matrix(values[0], values[1], values[2], values[3], values[4], values[5]);
  return PsError::none;
}

}  // namespace

// raise_error answers false, so the expression both raises the error and reports the failure.
bool number_object_to_double(double& value, bool& is_integer, const ps_object& object) {
  return read_number(value, is_integer, object) || raise_error(PsError::typecheck);
}

bool number_object_to_double(double& value, const ps_object& object) {
  bool is_integer;
  return number_object_to_double(value, is_integer, object);
}

bool get_top_number(double& value, bool& is_integer) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  return number_object_to_double(value, is_integer, operand(0));
}

bool get_top_number(double& value) {
  bool is_integer;
  return get_top_number(value, is_integer);
}

// The y operand lies on top and is read first. If x then fails, y has already been overwritten, so
// the result is of use only after true.
bool get_xy_operands(XyOperands& xy) {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  return number_object_to_double(xy.y, xy.y_is_integer, operand(0)) &&
         number_object_to_double(xy.x, xy.x_is_integer, operand(1));
}

// With 1 2 3 4 on the stack, 4 on top, two values at depth 1 come out as 2, 3: the loop stores
// operand 1 in the last place and operand 2 in the one before. The count must cover the skipped
// operands as well, here three in all.
bool get_number_operands(std::span<double> values, int depth) {
  int n = static_cast<int>(values.size());
  if (operand_count() < depth + n) return raise_error(PsError::stackunderflow);
  for (int i = 0; i < n; ++i) {
    if (!number_object_to_double(values[n - 1 - i], operand(depth + i))) return false;
  }
  return true;
}

bool get_float_operands(std::span<float> values) {
  int n = static_cast<int>(values.size());
  if (operand_count() < n) return raise_error(PsError::stackunderflow);
  for (int i = 0; i < n; ++i) {
    // Integers pass through double exactly and are rounded only on the way to float: 16777217
    // becomes 16777216.
    double value = 0;
    if (!number_object_to_double(value, operand(i))) return false;
    // The infinity object is beyond single precision; the conversion would be undefined.
    values[n - 1 - i] = value >= kInfinityValue ? std::numeric_limits<float>::infinity()
                                                : static_cast<float>(value);
  }
  return true;
}

// Takes integer objects alone; a real is a typecheck even when its value is whole.
bool get_int_operand(int32_t& value) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  value = operand(0).integer;
  return true;
}

bool get_int_operands(int32_t& below, int32_t& top) {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  // Both types are checked before either result is written, so a failure changes neither.
  if (!operand(0).is(PsType::integer) || !operand(1).is(PsType::integer)) {
    return raise_error(PsError::typecheck);
  }
  top = operand(0).integer;
  below = operand(1).integer;
  return true;
}

// The operand is popped only after both checks, so on an error it is still on the stack.
bool pop_boolean(bool& value) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::boolean)) return raise_error(PsError::typecheck);
  value = operand(0).integer != 0;
  pop_operands(1);
  return true;
}

bool object_to_matrix(const ps_object& object, ps_matrix& matrix) {
  PsError error = read_matrix(object, matrix);
  return error == PsError::none || raise_error(error);
}

bool is_matrix_object(const ps_object& object) {
  ps_matrix matrix;
  return read_matrix(object, matrix) == PsError::none;
}

bool matrix_to_array(ps_object* six, const ps_matrix& matrix, bool global) {
  // Must come before the first write, since afterwards the old values would be gone. If it fails,
  // the array is unchanged.
  if (!save_objects_before_write(six, 6, global)) return false;
  const double values[6] = {matrix.a, matrix.b, matrix.c, matrix.d, matrix.tx, matrix.ty};
  for (int i = 0; i < 6; ++i) {
    // ps_real returns an object with zero flags; storing that alone would lose the global bit and
    // the save level of the slot. A value outside single precision is stored as the infinity
    // object.
    uint8_t flags = six[i].flags;  // the slot keeps its stamp
    six[i] = ps_real(values[i]);
    six[i].flags = flags;
  }
  return true;
}

// The result can be passed in as the state for the next piece, which gives the same sum as one
// call over all the bytes.
uint32_t adler32_update(std::span<const uint8_t> bytes, uint32_t state) {
  return static_cast<uint32_t>(
      adler32_z(state, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

}  // namespace rip
