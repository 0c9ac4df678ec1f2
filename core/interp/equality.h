// When two objects are equal, as `eq` has it.
#pragma once

#include "core/interp/object.h"

namespace rip {

// Fails for strings that can't be read and for types that can't be compared.
[[nodiscard]] bool objects_equal(const ps_object& a, const ps_object& b, bool& equal);

}  // namespace rip
