// Which job each print file belongs to. Another job replaces the file, but the same one goes on in
// it, also when the program has ended in between.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace rip::plugin::jetprint {

struct FileOwner {
  int32_t job;
  bool has_ended;  // as far as the program knew: pages of it may have been held
};

// They are listed in the plug-in's own folder.
std::optional<FileOwner> owner_of(const std::string& own_folder, const std::string& print_file);
void set_owner(const std::string& own_folder, const std::string& print_file, FileOwner owner);

}  // namespace rip::plugin::jetprint
