// Going back to an earlier save.
#pragma once

#include "core/pagedev/device_transition.h"

namespace rip {

// Everything but the graphics state and the page: checks that no stack holds what would be freed,
// closes files, puts back what was overwritten, frees VM.
[[nodiscard]] bool restore_to_level(int level);

}  // namespace rip
