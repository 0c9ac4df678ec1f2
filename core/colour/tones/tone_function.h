// A function of one number as programs give them for transfer, black generation and undercolour
// removal: a procedure, a function object, or a curve of pairs.
#pragma once

#include "core/colour/functions/function.h"

namespace rip {

class tone_function {
 public:
  // Does nothing to its number until it is given something else than an empty procedure. A function
  // object must take 0 to 1 to numbers from `lowest` to 1.
  [[nodiscard]] bool set(const ps_object& object, double lowest = 0);
  bool given() const { return !object_.is(PsType::null); }

  // False after raising an error. The procedure may run anything, this function included.
  [[nodiscard]] bool evaluate(double x, double& y) const;

 private:
  ps_object object_ = ps_null();
  function_ptr function_;
};

// Whether a function from light to light makes a negative. False after an error.
template <typename Function>
[[nodiscard]] bool makes_negative(const Function& function, bool& answer) {
  double dark, light;
  if (!function.evaluate(0, dark) || !function.evaluate(1, light)) return false;
  answer = dark >= 1 && light <= 0;
  return true;
}

}  // namespace rip
