// A function of one number whose values are worked out once for each 255th.
#pragma once

#include "core/colour/functions/function.h"
#include "core/interp/parameters/system_params.h"

namespace rip {

// Keeps the values of a function at the 256 points i / 255, each computed on first use, and
// interpolates between neighbours; without TableBasedColor a value off those points goes to the
// function itself.
template <typename Function>
class sampled_tones {
 public:
  Function function;
  Interval limits = {0, 1};

  // `x` lies between 0 and 1.
  [[nodiscard]] bool value(float x, float& y) {
    float place = x * 255;
    auto i = static_cast<size_t>(place);
    float fraction = place - static_cast<float>(i);
    if (fraction != 0 && !system_params.TableBasedColor) return compute(x, y);
    if (!sample(i)) return false;
    y = values_[i];
    // For x = 1 the place is 255, which has no next sample, so this return keeps the index in
    // range.
    if (fraction == 0) return true;
    if (!sample(i + 1)) return false;
    y += (values_[i + 1] - values_[i]) * fraction;
    return true;
  }

 private:
  bool compute(double x, float& y) const {
    double result;
    if (!function.evaluate(x, result)) return false;
    y = static_cast<float>(clip(result, limits));
    return true;
  }
  bool sample(size_t i) {
    if (known_[i]) return true;
    if (!compute(static_cast<double>(i) / 255, values_[i])) return false;
    known_[i] = true;
    return true;
  }

  // Not initialised: an entry counts only once known_ is set.
  float values_[256];
  bool known_[256] = {};
};

}  // namespace rip
