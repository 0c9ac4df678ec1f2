// The Output Controller: the three queues, how output is doing, and what can be done to pages.
#pragma once

#include "app/shell/progress_slots.h"

namespace rip {

void ShowThroughputWindow();  // or hides it, as the settings say
void ToggleThroughputWindow();
bool IsThroughputWindowOpen();

void UpdateThroughputWindow();
void TickThroughputWindow();  // once a second
// At each change, since the newest message is the one that is shown.
void NoteOutputStatus();
void ShowReportProgress(const ProgressSlot* report);  // null at its end

}  // namespace rip
