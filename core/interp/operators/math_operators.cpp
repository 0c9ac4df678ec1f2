// Roots, powers, logarithms and angles in degrees.
#include <cmath>

#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// One degree in radians: multiplying leads to radians, dividing leads back to degrees.
constexpr double kDegree = 0.017453292519943295;

// `a` is the lower operand, the one pushed first, and `b` the top. Both stay on the stack, so an
// error still finds them there.
bool get_two_numbers(double& a, double& b) {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  if (!operand(0).is_number() || !operand(1).is_number()) return raise_error(PsError::typecheck);
  a = number_value(operand(1));
  b = number_value(operand(0));
  return true;
}

// Ends an operator with two operands: one is dropped and the other overwritten, so no room is
// needed.
bool leave(double result) {
  pop_operands(1);
  operand(0) = ps_real(result);
  return true;
}

// Into [0, 360). Beyond 32 bits an angle has no meaning left, and any answer would do.
double normal_angle(double angle) {
  // Settles angles down to -360 in one step: -90 becomes 270. A tiny negative angle can round to
  // 360 itself, which goes on to the reduction below and becomes 0.
  if (angle < 0) angle += 360;
  if (angle >= 0 && angle < 360) return angle;
  if (std::fabs(angle) > 2147483648.0) return 45;
  // For 400 one turn is taken off, leaving 40. -800 is -440 by now, becomes -80 here and 280 in
  // the last step.
  angle -= 360 * std::trunc(angle / 360);
  return angle < 0 ? angle + 360 : angle;
}

// Right angles are exact, so that a quarter turn maps whole numbers to whole numbers.
double exact_sine(double angle) {
  // These comparisons count on an angle from normal_angle: 450 has to arrive as 90. Without them
  // the sine of 180 degrees would be about 1.2e-16, as pi has no exact double.
  if (angle == 0 || angle == 180) return 0;
  if (angle == 90) return 1;
  if (angle == 270) return -1;
  return std::sin(angle * kDegree);
}

double exact_cosine(double angle) {
  if (angle == 90 || angle == 270) return 0;
  if (angle == 0) return 1;
  if (angle == 180) return -1;
  return std::cos(angle * kDegree);
}

template <typename Function>
bool apply_to_angle(Function function) {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object& angle = operand(0);
  if (!angle.is_number()) return raise_error(PsError::typecheck);
  // Written over the operand only after the checks, so an error leaves the operand as it was.
  angle = ps_real(function(normal_angle(number_value(angle))));
  return true;
}

template <typename Function>
bool apply_logarithm(Function logarithm) {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object& number = operand(0);
  if (!number.is_number()) return raise_error(PsError::typecheck);
  // Infinity is its own logarithm, so it stays as it is.
  if (number.is(PsType::infinity)) return true;
  double value = number_value(number);
  if (value <= 0) return raise_error(PsError::undefinedresult);
  number = ps_real(logarithm(value));
  return true;
}

}  // namespace

namespace op {

bool sqrt() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object& number = operand(0);
  if (!number.is_number()) return raise_error(PsError::typecheck);
  if (number.is(PsType::infinity)) return true;
  double value = number_value(number);
  // A negative number is a rangecheck here, while the logarithms raise undefinedresult.
  if (value < 0) return raise_error(PsError::rangecheck);
  number = ps_real(std::sqrt(value));
  return true;
}

bool atan() {
  double numerator, denominator;
  if (!get_two_numbers(numerator, denominator)) return false;
  if (numerator == 0 && denominator == 0) return raise_error(PsError::undefinedresult);
  // On the axes the answer is given outright, so that right angles come out exact.
  if (numerator == 0) return leave(denominator > 0 ? 0 : 180);
  if (denominator == 0) return leave(numerator > 0 ? 90 : 270);
  double angle = std::atan2(numerator, denominator) / kDegree;
  // atan2 gives -180 to 180, and the lower half moves up by a turn: -1 1 atan is -45 at first,
  // then 315.
  if (angle < 0) angle += 360;
  // An angle a hair below a full turn would round up to it.
  return leave(static_cast<float>(angle) < 360.0f ? angle : 0);
}

bool exp() {
  double base, exponent;
  if (!get_two_numbers(base, exponent)) return false;
  // -8 0.5 exp has no real result. A whole exponent is fine with a negative base: -2 3 exp is -8.
  if (base < 0 && exponent != std::trunc(exponent)) return raise_error(PsError::undefinedresult);
  bool infinite = operand(0).is(PsType::infinity) || operand(1).is(PsType::infinity);
  double result = std::pow(base, exponent);
  // An infinite result is accepted only from an infinite operand. From finite ones, as in 10 400
  // exp, it is an overflow, reported while both operands are still in place.
  if (!infinite && ps_real(result).is(PsType::infinity)) return raise_error(PsError::rangecheck);
  return leave(result);
}

bool ln() {
  return apply_logarithm([](double value) { return std::log(value); });
}

bool log() {
  return apply_logarithm([](double value) { return std::log10(value); });
}

bool sin() {
  return apply_to_angle(exact_sine);
}

bool cos() {
  return apply_to_angle(exact_cosine);
}

}  // namespace op
}  // namespace rip
