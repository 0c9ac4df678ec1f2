// Keeps some room on the disk of the page buffers: held pages make way, and jobs wait for output.
#pragma once

#include <cstdint>

namespace rip {

void StartDiskWatch();
// Between two of its rounds, for a page that has failed: it is tried again once there is room.
void LookAtDiskSpace(uint64_t page_size);
// Before any job begins: all would fail while the folder of page buffers is away, as when its disk
// is not mounted. Once it is back its pages go on.
bool IsPageFolderThere();
// Before a job of a channel begins. All that wait would fail one after the other on a disk that is
// full.
bool HasRoomForJob();
// More pages, at the latest once those are out that are on their way.
bool WillHaveRoomFor(uint64_t bytes);
// Before a write. False when the job was interrupted meanwhile.
bool WaitForDiskSpace();
// After a write that has found no room. Without an operator the job waits until somebody has made
// some. False when that is no use, or the job was interrupted.
bool WaitOnFullDisk();

}  // namespace rip
