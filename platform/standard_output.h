// What a program that runs for long says on its standard output. Its reader may stand still, as a
// terminal does that is held or whose line is dead, and the program must go on.
#pragma once

#include <string_view>

namespace rip::platform {

// Never waits. What finds too much before it is left out.
void say(std::string_view text);
// Waits until all is out, but not for long.
void finish_saying();

}  // namespace rip::platform
