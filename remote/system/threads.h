// How work crosses between the main thread and all others. The main thread never calls another
// process, and no other thread touches the interpreter or the shell.
//
// Nobody waits for the threads at the end, since any of them may hang in a call. So all that they
// share lives as long as the process, or as the last of them.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>

namespace rip {

// On a thread of its own. What it throws is ignored.
void worker_run(std::function<void()> routine);

// ---------------------------------------------------------------- to the main thread

// For clients, while the main thread waits for an operator or a device.
inline constexpr std::chrono::seconds kPatienceWithRip{30};

// Returns when the command has run, and throws what that has thrown. TRANSIENT when the RIP ends or
// the command has not begun in time: then it never runs, so the client may send it again.
void command_queue_run(std::function<void()> command,
                       std::chrono::milliseconds patience = kPatienceWithRip);
void command_queue_post(std::function<void()> command);
// Starts commands for half of the budget, but at least one.
void command_queue_drain(int32_t budget_milliseconds);
// Releases all who wait, and refuses all who come. True when there were some.
bool command_queue_close();

// ---------------------------------------------------------------- from the main thread

// Keeps the RIP alive until `ready`, which may itself wait so long, says yes. False when the job
// is to stop first.
bool wait_alive(const std::function<bool(std::chrono::milliseconds)>& ready, bool interruptible);
// Runs the call on a worker and waits so. One that is interrupted is given up, and ends by itself:
// it has to own what it uses.
bool remote_call_run(std::function<void()> call, bool interruptible);

}  // namespace rip
