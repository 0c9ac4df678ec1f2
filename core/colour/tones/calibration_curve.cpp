// Curves that programs give as an array of pairs.
#include "core/colour/tones/calibration_curve.h"

#include <algorithm>
#include <cmath>

#include "core/interp/errors.h"
#include "core/interp/number.h"

namespace rip {
namespace {

// The coordinates at `first`, `first` + 2 and so on.
bool runs_one_way(const ps_object& curve, int first) {
  double start = number_value(curve.array[first]);
  double end = number_value(curve.array[curve.length - 2 + first]);
  // Refuses coordinates whose ends lie both at 0 or below, or both at 1 or above, as they would
  // not enter the unit interval.
  if ((start <= 0 && end <= 0) || (start >= 1 && end >= 1)) return false;
  for (int i = first + 2; i < curve.length; i += 2) {
    double step = number_value(curve.array[i]) - number_value(curve.array[i - 2]);
    // Equal neighbours pass, so a curve may jump or stay level.
    if (end > start ? step < 0 : step > 0) return false;
  }
  return true;
}

}  // namespace

bool calibration_curve_check(const ps_object& curve) {
  if (curve.is(PsType::null)) return true;
  if (!curve.is_array()) return raise_error(PsError::typecheck);
  if (curve.length == 0) return true;
  if (curve.length % 2 || curve.length == 2) return raise_error(PsError::rangecheck);
  // The types are settled before runs_one_way reads the values as numbers.
  for (int i = 0; i < curve.length; ++i) {
    const ps_object& number = curve.array[i];
    if (!number.is(PsType::integer) && !number.is(PsType::real)) {
      return raise_error(PsError::typecheck);
    }
  }
  return (runs_one_way(curve, 0) && runs_one_way(curve, 1)) || raise_error(PsError::rangecheck);
}

bool calibration_curve_evaluate(const ps_object& curve, double x, double& y) {
  y = x;
  if (curve.length < 4) return true;
  for (int i = 0; i < curve.length; ++i) {
    if (!curve.array[i].is_number()) return raise_error(PsError::typecheck);
  }
  auto at = [&](int i) { return number_value(curve.array[i]); };
  int last = curve.length - 2;
  bool falling = at(last) <= at(0);
  // The ends are exact, whatever stands next to them.
  int low_end = falling ? last : 0, high_end = falling ? 0 : last;
  int i = 0;
  // With 0 0 0 0.2 1 1 the curve jumps at 0. The search below would stop at the first two pairs
  // and give their middle, 0.1; this gives 0.
  if ((x == 0 && at(low_end) == 0) || (x == 1 && at(high_end) == 1)) {
    y = at((x == 0 ? low_end : high_end) + 1);
  } else {
    while (i < last - 2 && (falling ? x < at(i + 2) : x > at(i + 2))) i += 2;
    // For 0 0 0.5 0.3 1 1 and x = 0.75 the search stops at i = 2, and 0.3 + 0.7 * 0.25 / 0.5 gives
    // 0.65. A width near zero takes the middle instead of dividing.
    double width = at(i + 2) - at(i), from = at(i + 1), to = at(i + 3);
    y = std::fabs(width) < 0x1p-23 ? (from + to) / 2 : from + (to - from) * (x - at(i)) / width;
  }
  // The outer lines can run out of the unit interval when x lies beyond the pairs.
  y = std::clamp(y, 0.0, 1.0);
  return true;
}

}  // namespace rip
