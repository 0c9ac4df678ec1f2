// What the interpreter itself leaves on the execution stack, besides the objects that it runs.
//
// A stopped context is a mark, of length 1 when it is a superstopped one. A continuation is of type
// 0; its length says how many entries its loop owns, itself included. Markers are executable nulls.
#pragma once

#include "core/interp/object.h"

namespace rip {

// The length of a marker.
constexpr uint16_t kRunMarker = 0;           // a run from native code ends here
constexpr uint16_t kPathforallMarker = 1;    // above the four procedures of a pathforall
constexpr uint16_t kHandlerMarker = 0xffff;  // below an error handler; does nothing

// The length of a continuation that is no loop: access checks are waived for what runs above it.
constexpr uint16_t kSuperexec = 0;

// The value of a run's marker: this, or the number of the operator that ended the run.
constexpr int32_t kRunCompleted = -1;

// A file object pushed by `run` says so in its length: `stop` closes it, `exit` doesn't pass it.
constexpr uint16_t kFileOfRun = 0x8000;

// The entries of a `for`, from the bottom.
enum ForEntry { kCounter, kIncrement, kLimit, kForProcedure, kForEntries = 5 };

// The entry as programs may see it: what is left of a loop or context goes by its operator.
ps_object execution_entry(const ps_object& entry);

// The next segment of the path being walked, when its marker is on top.
[[nodiscard]] bool pathforall_continue();
// Frees what the marker holds.
void pathforall_release(const ps_object& marker);

}  // namespace rip
