// The colour space that setpattern enters.
#pragma once

#include "core/interp/object.h"

namespace rip {

// A Pattern space over the one that is given. False after VMerror.
[[nodiscard]] bool pattern_space_over(const ps_object& base, ps_object& space);

void pattern_space_init();

}  // namespace rip
