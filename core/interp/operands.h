// Numbers and matrices as operators read them. The readers leave the operands where they are and
// answer false after raising the error.
#pragma once

#include <cstdint>
#include <span>

#include "core/geometry/matrix.h"
#include "core/interp/object.h"

namespace rip {

constexpr double kInfinityValue = 2e100;  // what an infinity object reads as

[[nodiscard]] bool number_object_to_double(double& value, bool& is_integer,
                                           const ps_object& object);
[[nodiscard]] bool number_object_to_double(double& value, const ps_object& object);

[[nodiscard]] bool get_top_number(double& value, bool& is_integer);
[[nodiscard]] bool get_top_number(double& value);

struct XyOperands {
  double x, y;
  bool x_is_integer, y_is_integer;
};
[[nodiscard]] bool get_xy_operands(XyOperands& xy);

// The operands from `depth` below the top downwards, the deepest first.
[[nodiscard]] bool get_number_operands(std::span<double> values, int depth = 0);
[[nodiscard]] bool get_float_operands(std::span<float> values);
[[nodiscard]] bool get_int_operand(int32_t& value);
[[nodiscard]] bool get_int_operands(int32_t& below, int32_t& top);
[[nodiscard]] bool pop_boolean(bool& value);  // takes it off the stack

[[nodiscard]] bool object_to_matrix(const ps_object& object, ps_matrix& matrix);
bool is_matrix_object(const ps_object& object);  // raises nothing
// Stores the six values as reals, after saving those of an older save level.
[[nodiscard]] bool matrix_to_array(ps_object* six, const ps_matrix& matrix, bool global);

// Start from 1.
uint32_t adler32_update(std::span<const uint8_t> bytes, uint32_t state);

}  // namespace rip
