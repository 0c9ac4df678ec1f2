// Going back to an earlier save.
#pragma once

namespace rip {

// Undoes the save made at the level: ends the page in progress if it was made on another device,
// closes files, puts back what was overwritten, frees VM, and brings back the graphics state.
// invalidrestore when a stack holds what would be freed.
[[nodiscard]] bool restore_save(int level);

}  // namespace rip
