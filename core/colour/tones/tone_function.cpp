// Functions of one number, whatever form they have.
#include "core/colour/tones/tone_function.h"

#include "core/colour/tones/calibration_curve.h"
#include "core/graphics/protected_call.h"
#include "core/interp/operands.h"
#include "core/interp/stack.h"

namespace rip {

// Sorts an object by its form and evaluates it accordingly: null or an empty array changes
// nothing, a dict or file is read and checked once as a function object, an executable object runs
// on the operand stack, and the rest are calibration curves.
bool tone_function::set(const ps_object& object, double lowest) {
  bool empty = object.is(PsType::null) || (object.is_array() && object.length == 0);
  object_ = empty ? ps_null() : object;
  function_.reset();
  if (!object.is(PsType::dict) && !object.is(PsType::file)) return true;
  function_ = function_read(object);
  return function_ && function_check_unit(*function_, lowest);
}

bool tone_function::evaluate(double x, double& y) const {
  // x is a copy, so one variable may serve as both arguments.
  y = x;
  if (!given()) return true;
  if (function_) return function_->evaluate(&x, &y, Side::upper);
  if (!object_.executable()) return calibration_curve_evaluate(object_, x, y);
  if (!push_real(x) || !call_protected(object_, 1, 1) || !get_top_number(y)) return false;
  pop_operands(1);
  return true;
}

}  // namespace rip
