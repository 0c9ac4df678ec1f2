// Running PostScript from native code, and the state that the execution loop shares.
#pragma once

#include "core/interp/object.h"

namespace rip {

// Runs the `depth` topmost entries of the execution stack. False when the run ended otherwise:
// after an `exit` with `exited` given, it is set and the run is over; in every other case the
// enclosing run goes on unwinding and the caller returns false at once.
[[nodiscard]] bool run_interpreter(int depth, bool* exited = nullptr);

// Executes an object as `exec` does; with `now` it has finished when this returns.
[[nodiscard]] bool execute_object(const ps_object& object, bool now);

// Every push onto the execution stack by an operator goes through these, which tell the loop to
// leave the procedure that it is in.
[[nodiscard]] bool push_execution(const ps_object& object);
[[nodiscard]] bool push_continuation(int operator_number, int owned);

extern bool stay_in_procedure;
extern ps_object current_object;  // what errors report as the offending command
extern int superexec_active;      // access checks are waived while it is not 0

// The heartbeat of everything: devices, user interface, service procedures. May run PostScript.
// Long loops of native code call it; false when they must stop.
[[nodiscard]] bool poll();

}  // namespace rip
