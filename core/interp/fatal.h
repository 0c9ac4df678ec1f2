// Ending the program when nothing can go on.
#pragma once

#include <string_view>

namespace rip {

[[noreturn]] void fatal_stop(std::string_view message);

}  // namespace rip
