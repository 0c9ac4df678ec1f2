// What native code asks of a reusable stream beyond reading it.
#pragma once

#include "core/devices/files/file_record.h"

namespace rip {

// From now on a read past the end goes on at the beginning.
void reusable_stream_set_auto_rewind(file_record* file);

}  // namespace rip
