// A folder that one test has for itself.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <utility>

namespace rip {

// Owns the folder from construction to destruction. Copying is off because two owners would both
// remove it.
class TestFolder {
 public:
  explicit TestFolder(const std::string& where = std::filesystem::temp_directory_path()) {
    // mkdtemp writes the unique name over the six X's, so it needs a string that it may change.
    std::string name = where + "/rip-test-XXXXXX";
    path_ = mkdtemp(name.data());
  }
  ~TestFolder() {
    // With an error code to fill, remove_all doesn't throw file system errors out of the
    // destructor.
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  TestFolder(const TestFolder&) = delete;
  TestFolder& operator=(const TestFolder&) = delete;

  const std::string& path() const { return path_; }
  std::string operator/(const std::string& name) const { return path_ + "/" + name; }

  void write(const std::string& name, const std::string& text) const {
    std::ofstream(*this / name, std::ios::binary) << text;
  }
  // A file that can't be opened gives an empty string, which lets tests poll for it.
  std::string read(const std::string& name) const {
    std::ostringstream text;  // by blocks: servers' logs are read again and again
    text << std::ifstream(*this / name, std::ios::binary).rdbuf();
    return std::move(text).str();
  }

 private:
  std::string path_;
};

}  // namespace rip
