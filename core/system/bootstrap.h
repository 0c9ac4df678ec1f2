// The boot files, and the two entries at the bottom of the execution stack that keep the server
// going.
#pragma once

#include <string_view>

namespace rip {

// What never leaves the execution stack: a stopped context, and `quit` for what it has caught.
void push_permanent_entries();

// Puts the first job on the execution stack and runs the boot files. False after an error, with the
// file's name in `failed`.
[[nodiscard]] bool run_boot_files(std::string_view& failed);

}  // namespace rip
