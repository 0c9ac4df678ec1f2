// systemdict, globaldict, userdict and internaldict.
#pragma once

namespace rip {

// Makes them, defines what the boot files begin with, and fills the dictionary stack so that they
// define into systemdict. False without memory.
[[nodiscard]] bool permanent_dictionaries_init();

}  // namespace rip
