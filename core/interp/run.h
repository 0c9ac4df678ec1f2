// Running PostScript from native code, and the state that the execution loop shares.
#pragma once

#include <atomic>

#include "core/interp/object.h"

namespace rip {

// Runs the `depth` topmost entries of the execution stack. False when the run ended otherwise:
// after an `exit` with `exited` given, it is set and the run is over; in every other case the
// enclosing run goes on unwinding and the caller returns false at once.
[[nodiscard]] bool run_interpreter(int depth, bool* exited = nullptr);

// The lowest save level that a restore may go back to. Native code in the middle of its work keeps
// what lies in PostScript VM, so what it runs can't restore past the level at which it began.
extern int restore_floor;
// For the next run, where native code keeps nothing and a job may well restore: the procedures of
// pages, and those that stand for operators.
class RestoresPass {
 public:
  RestoresPass();
  ~RestoresPass();
  RestoresPass(const RestoresPass&) = delete;
  RestoresPass& operator=(const RestoresPass&) = delete;
};

// True while `exit`, `stop` or `quit` is on its way out of nested runs.
bool run_is_unwinding();

// Executes an object as `exec` does; with `now` it has finished when this returns.
[[nodiscard]] bool execute_object(const ps_object& object, bool now);

// Runs a procedure of the system's as `stopped` does, and at once. False when more than the
// procedure is to end: by `superstop` or `quit`.
[[nodiscard]] bool run_stopped(const ps_object& procedure, bool& stopped);

// Every push onto the execution stack by an operator goes through these, which tell the loop to
// leave the procedure that it is in.
[[nodiscard]] bool push_execution(const ps_object& object);
[[nodiscard]] bool push_continuation(int operator_number, int owned);

extern bool stay_in_procedure;
extern ps_object current_object;  // what errors report as the offending command
extern int superexec_active;      // access checks are waived while it is not 0

// Milliseconds until devices, user interface and service procedures are due. A ticking thread
// counts it down; whoever wants them served at once sets it to 0.
extern std::atomic<int32_t> poll_countdown;
inline bool poll_due() {
  return poll_countdown.load(std::memory_order_relaxed) <= 0;
}
// The heartbeat of everything: serves what is due, and may run PostScript. Long loops of native
// code call it when poll_due; false when they must stop.
[[nodiscard]] bool poll();

}  // namespace rip
