// Keeps some room on the disk of the page buffers: held pages make way, and jobs wait for output.
#pragma once

namespace rip {

void StartDiskWatch();
// Before a write. False when the job was interrupted meanwhile.
bool WaitForDiskSpace();

}  // namespace rip
