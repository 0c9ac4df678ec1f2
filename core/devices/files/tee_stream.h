// A copy of everything that is read from one file, written to another as it is read.
#pragma once

#include "core/devices/files/file_record.h"

namespace rip {

// There is one tee at a time; an earlier one ends. What the source has in its buffer is copied at
// once. It ends by itself when either file is closed.
[[nodiscard]] bool install_tee_stream(file_record* source, file_record* target);
// Closes the target too.
bool remove_tee_stream(file_record* source);
// Before a restore to `level`: ends it if either file goes.
void drop_tee(int level);
file_record* current_tee_stream();  // the target, or null

}  // namespace rip
