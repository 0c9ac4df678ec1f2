// A system or user parameter that colours depend on: a change is seen by every colour that is set
// from now on.
#pragma once

#include "core/colour/color_setup.h"
#include "core/interp/parameters/parameters.h"

namespace rip {

template <auto Field>
bool set_colour_field(const ps_object& value) {
  bool wanted = value.integer != 0;
  if (FieldOf<Field>::value() != wanted) color_setup_changed = true;
  FieldOf<Field>::value() = wanted;
  return true;
}
template <auto Field>
constexpr Parameter colour_field(sys::Number key) {
  return {{key, {PsType::boolean}}, set_colour_field<Field>, get_field<Field>};
}

}  // namespace rip
