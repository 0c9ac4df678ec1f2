// The folders are real and each file is a link to the build's, so nothing is copied, and deleting
// or replacing a file touches only the link. Before anything would write through a link, it becomes
// a copy: the linker leads the program's calls of open and chmod here.
#include "tests/tools/fresh_data_folder.h"

#include <fcntl.h>
#include <stdlib.h>

#include <cerrno>

#include "tests/tools/places.h"

extern "C" int __real_open(const char* path, int flags, ...);
extern "C" int __real_chmod(const char* path, mode_t mode);

namespace rip {
namespace {

namespace fs = std::filesystem;

// False, with errno, when the path still leads to a file of the build.
bool make_private(const char* path) {
  std::error_code error;
  fs::path target = fs::read_symlink(path, error);
  if (error || !target.native().starts_with(in_build("dv/"))) return true;
  if (fs::remove(path, error)) fs::copy_file(target, path, error);
  errno = error.value();
  return !error;
}

}  // namespace

fs::path make_fresh_data_folder() {
  std::string name = fs::temp_directory_path() / "runjob-XXXXXX";
  if (!mkdtemp(name.data())) {
    throw fs::filesystem_error("no place for a data folder", name,
                               {errno, std::generic_category()});
  }
  const fs::path delivered = in_build("dv");
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(delivered)) {
    fs::path place = name / entry.path().lexically_relative(delivered);
    if (entry.is_directory()) {
      fs::create_directory(place);
    } else {
      fs::create_symlink(entry.path(), place);
    }
  }
  return name;
}

}  // namespace rip

extern "C" int __wrap_open(const char* path, int flags, mode_t mode) {
  bool writes = (flags & O_ACCMODE) != O_RDONLY;
  return !writes || rip::make_private(path) ? __real_open(path, flags, mode) : -1;
}

extern "C" int __wrap_chmod(const char* path, mode_t mode) {
  return rip::make_private(path) ? __real_chmod(path, mode) : -1;
}
