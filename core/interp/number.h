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

inline bool is_finite_number(const ps_object& object) {
  return object.is(PsType::integer) || object.is(PsType::real);
}

// What nearly all arithmetic meets.
inline bool plain_integers(const ps_object& a, const ps_object& b) {
  return a.tag == ps_tag(PsType::integer) && b.tag == ps_tag(PsType::integer);
}

inline ps_object ps_infinity() {
  return ps_simple(ps_tag(PsType::infinity));
}

}  // namespace rip
