// What a number object is worth in a computation.
#pragma once

#include "core/interp/object.h"

namespace rip {

// The object is a number. An infinity counts as a value far outside single precision, so that what
// is computed from it is an infinity again.
inline double number_value(const ps_object& number) {
  if (number.is(PsType::real)) return number.real;
  if (number.is(PsType::integer)) return number.integer;
  return 2e100;
}

inline ps_object ps_infinity() {
  return ps_simple(ps_tag(PsType::infinity));
}

}  // namespace rip
