// Language levels 1 and 2: a systemdict without the names that came later.
#pragma once

#include "core/interp/object.h"

namespace rip {

// The versions of systemdict by language level, from 1; the last is the one that start-up fills.
extern ps_object systemdict_versions[3];

// Brings the language level in effect in line with the one that the system parameters ask for. Runs
// after every save and restore.
[[nodiscard]] bool language_level_switch();

}  // namespace rip
