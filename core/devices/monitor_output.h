// Messages for the operator, written to the interpreter's current standard error.
#pragma once

#include <string_view>

namespace rip {

// Any length; nothing happens before the standard files exist, and failures are not reported.
__attribute__((format(printf, 1, 2))) void monitor_printf(const char* format, ...);
void monitor_write_string(std::string_view text);
// What a filter is to get, written between two objects of a program.
void monitor_write_waiting();

}  // namespace rip
