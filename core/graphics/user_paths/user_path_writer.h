// Paths written out as user paths, for programs to read.
#pragma once

#include "core/graphics/paths/path.h"
#include "core/interp/object.h"

namespace rip {

// Both make the user path in the current VM. The path is not empty, and its points go through the
// matrix.

// An executable array of reals and names; rangecheck when it would be too long.
[[nodiscard]] bool userpath_write_plain(const path_record& path, const ps_matrix& matrix,
                                        bool ucache, ps_object& user_path);
// An array of two strings, which are long ones where they have to be.
[[nodiscard]] bool userpath_write_encoded(const path_record& path, const ps_matrix& matrix,
                                          bool high_byte_first, ps_object& user_path);

}  // namespace rip
