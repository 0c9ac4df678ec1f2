// The small windows that show how far an activity has come.
#pragma once

#include "app/shell/progress_slots.h"
#include "framework/gui/dialog.h"

namespace rip {

constexpr int kReductionDial = 7;

void OpenDial(const ProgressSlot& slot);
void UpdateDial(const ProgressSlot& slot);
void CloseDial(const ProgressSlot& slot);

// The page that is being output, filled as far as the report says.
void DrawPageInProgress(FxControlItem& canvas, const ProgressSlot& slot);

}  // namespace rip
