// Messages for the operator, written to the interpreter's current standard error.
#pragma once

#include <string_view>

namespace rip {

// Any length; nothing happens before the standard files exist, and failures are not reported.
__attribute__((format(printf, 1, 2))) void monitor_printf(const char* format, ...);
void monitor_write_string(std::string_view text);
// What a filter is to get, written between two objects of the job's own program: the procedure
// behind it may do anything, even install a device, so no native code may be in the middle of its
// work.
void monitor_write_waiting();
bool monitor_is_waiting();

}  // namespace rip
