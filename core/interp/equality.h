// When two objects are equal, as `eq` has it.
#pragma once

#include "core/interp/object.h"

namespace rip {

// Fails for strings that can't be read and for types that can't be compared.
[[nodiscard]] bool objects_equal(const ps_object& a, const ps_object& b, bool& equal);

// Of the same type and, for strings and arrays, the same contents; so 1 is not 1.0. Saves, graphics
// states and what lies deeper than 100 arrays are unequal even to themselves.
bool compare_objects_deep(const ps_object& a, const ps_object& b);

}  // namespace rip
