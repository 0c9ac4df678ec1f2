// The dialog of one colour setup.
#pragma once

#include "app/managers/color_setups.h"

namespace rip {

// True when it was confirmed; only then has the setup changed. A new one is given a name that none
// of the group has.
bool RunColorSetupDialog(ColorSetup& setup, const ColorSetupGroup& group, bool is_new);

}  // namespace rip
