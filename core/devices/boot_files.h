// The PostScript that is compiled into the program (resources/boot), by file name.
#pragma once

#include <span>
#include <string_view>

namespace rip {

struct BootFile {
  std::string_view name;
  std::string_view text;
};

// Sorted by name.
std::span<const BootFile> boot_files();

}  // namespace rip
