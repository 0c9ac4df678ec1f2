// A folder for the files of one test.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

namespace rip::plugin::trapper {

// Makes a new folder among the system's temporary ones, ending in a slash so that names can be
// appended, and deletes it with its contents.
struct ScratchFolder {
  ScratchFolder() { path = mkdtemp(path.data()) + std::string("/"); }
  ~ScratchFolder() { std::filesystem::remove_all(path); }

  std::string read(const std::string& name) const {
    std::ifstream file(path + name, std::ios::binary);
    // A file that can't be opened reads as an empty string.
    return {std::istreambuf_iterator<char>(file), {}};
  }

  std::string path = std::filesystem::temp_directory_path() / "trapper-XXXXXX";
};

}  // namespace rip::plugin::trapper
