// The names of inks. Jobs write them as their program does, and setups as the system does.
#pragma once

#include <string>
#include <string_view>

namespace rip {

struct ps_object;

// What is no text in the system's code page is taken for Latin-1, as Windows has it. Blanks around
// a name are a slip of whoever has typed or pasted it, in a job or in a setup.
std::string ink_name_text(std::string_view bytes);
// Of a name or a string.
std::string ink_name_text(const ps_object& object);

// Makes a name or a string that is written otherwise the name that says the same in UTF-8.
[[nodiscard]] bool respell_ink(ps_object& ink);

// What a dictionary has under the name of an ink, however it is written here and there; or null.
ps_object* ink_lookup(const ps_object& dict, std::string_view ink);

}  // namespace rip
