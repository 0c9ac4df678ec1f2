// What a run that was killed has left half done.
#pragma once

namespace rip {

// In the data folder only; the queues look after the page buffers.
void RemoveLeftovers();

}  // namespace rip
