// Gives every control of a layout something to show, where there is no owner to do it.
#pragma once

#include "framework/gui/dialog.h"

namespace rip {

void make_up_values(FxDialogRecord& dialog);

}  // namespace rip
