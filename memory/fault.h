// The end of a program whose memory is no longer what it should be: a block freed twice or never
// allocated, a save level that does not exist.
#pragma once

#include <source_location>

namespace rip {

// Reports the broken condition on the program's monitor and ends the program.
[[noreturn]] void memory_fault(const char* condition,
                               std::source_location where = std::source_location::current());

}  // namespace rip
