// Binary tokens and binary object sequences.
#pragma once

#include "core/interp/object.h"

namespace rip {

// Reads the rest of the token that starts with `first`, 128 to 159, and pushes its object. For a
// binary object sequence that is its top-level array, and `sequence` is set.
[[nodiscard]] bool read_binary_token(int first, file_record* file, bool& sequence);

}  // namespace rip
