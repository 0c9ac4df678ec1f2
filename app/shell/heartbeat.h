// Where the interpreter's poll and the shell's timers meet.
#pragma once

#include <cstdint>

namespace rip {

// The shell's share of the poll: runs the timers, and answers as a device type's tickle does.
int32_t ShellTick(bool outermost);
// Has a service procedure run between two objects of the job.
void RequestServiceInterrupt(int32_t number);

// One round of a loop that waits: timers and devices get their turn, and it sleeps where nothing is
// due. False when the job is to stop. Only while it waits for its sender does the job's time run
// on.
bool WaitOnce(int32_t longest_sleep = 5);
bool WaitForSender(int32_t longest_sleep = 5);
// The same for a caller that can't take an error: only the timers run.
void WaitWithoutPolling(int32_t longest_sleep);

// For the framework's long operations.
bool PollFromFramework(bool wait, bool may_abort);
// Between two polls of a modal window.
void SleepUnderDialog();

}  // namespace rip
