// The names of inks. Jobs write them as their program does, and setups as the system does.
#pragma once

#include <string>
#include <string_view>

namespace rip {

struct ps_object;

// What is no text in the system's code page is taken for Latin-1, as Windows has it.
std::string ink_name_text(std::string_view bytes);
// Of a name or a string.
std::string ink_name_text(const ps_object& object);

}  // namespace rip
