// What jobs, or a run that was killed, have left behind.
#pragma once

namespace rip {

// In the data folder only; the queues look after the page buffers.
void RemoveLeftovers();

// What ended jobs have left under %tmp%, when that is in the data folder.
void RemoveJobFiles();

}  // namespace rip
