// What jobs, or a run that was killed, have left behind.
#pragma once

#include <string>

namespace rip {

// In the data folder only; the queues look after the page buffers.
void RemoveLeftovers();
// Tells once of the page whose file had just got its name when the last run was killed, as
// `whole_page_note` does; empty when there is none.
std::string TakeWholePageNote();

// What ended jobs have left under %tmp%, when that is in the data folder.
void RemoveJobFiles();

}  // namespace rip
