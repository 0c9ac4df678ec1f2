// Going back to an earlier save.
#pragma once

#include "core/interp/object.h"

namespace rip {

// True when a restore to the level would take the object away.
bool object_is_newer(const ps_object& object, int level);

// Undoes the save made at the level: ends the page in progress if it was made on another device,
// closes files, puts back what was overwritten, frees VM, and brings back the graphics state.
// invalidrestore when a stack holds what would be freed.
[[nodiscard]] bool restore_save(int level);
// The same for a job that would go on for ever: its page is dropped, and none of its procedures
// runs.
[[nodiscard]] bool restore_without_job(int level);

}  // namespace rip
