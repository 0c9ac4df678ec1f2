// Curves that programs give as an array of pairs.
#include "core/colour/calibration_curve.h"

#include "core/interp/errors.h"
#include "core/interp/number.h"

namespace rip {
namespace {

// The coordinates at `first`, `first` + 2 and so on.
bool runs_one_way(const ps_object& curve, int first) {
  double start = number_value(curve.array[first]);
  // Of six numbers, x runs from index 0 to 4 and y from 1 to 5.
  double end = number_value(curve.array[curve.length - 2 + first]);
  // Ends at -1 and 0 are refused, as a curve running one way between them never gets inside the
  // square; 0 and 0.5 pass.
  if ((start <= 0 && end <= 0) || (start >= 1 && end >= 1)) return false;
  for (int i = first + 2; i < curve.length; i += 2) {
    double step = number_value(curve.array[i]) - number_value(curve.array[i - 2]);
    // Equal neighbours pass. If both ends are equal, only a constant row does.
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
  // All types are checked first, because `runs_one_way` takes every element for a number.
  for (int i = 0; i < curve.length; ++i) {
    const ps_object& number = curve.array[i];
    if (!number.is(PsType::integer) && !number.is(PsType::real)) {
      return raise_error(PsError::typecheck);
    }
  }
  return (runs_one_way(curve, 0) && runs_one_way(curve, 1)) || raise_error(PsError::rangecheck);
}

}  // namespace rip
