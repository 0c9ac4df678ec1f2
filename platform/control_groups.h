// What the control groups around this process allow it: the strictest of their limits, or SIZE_MAX.
#pragma once

#include <cstddef>

namespace rip::platform {

size_t control_group_memory();
size_t control_group_memory_left();  // with what the system would drop of files it keeps in memory
size_t control_group_cores();        // a share of one counts as a whole

}  // namespace rip::platform
