// How the memory manager reaches the program around it: text for its monitor, and its end when
// memory is no longer what it should be (a block freed twice, a save level that does not exist).
#pragma once

#include <source_location>
#include <string_view>

namespace rip {

void memory_print(std::string_view text);

// Reports the broken condition on the program's monitor and ends the program.
[[noreturn]] void memory_fault(const char* condition,
                               std::source_location where = std::source_location::current());

}  // namespace rip
