// Where volumes are mounted.
#include "platform/volumes.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>

namespace rip::platform {

// A path that doesn't exist is cut back to its nearest existing parent, and links are resolved, so
// that the climb to the mount root follows real folders. "/" is never cut, and ends both loops.
std::string mount_point(const std::string& path) {
  std::string place = path;
  const auto go_up = [&] { place.resize(std::max<size_t>(place.rfind('/'), 1)); };
  char real[PATH_MAX];
  while (place.size() > 1 && !realpath(place.c_str(), real)) go_up();
  if (place.size() > 1) place = real;
  for (; place.size() > 1; go_up()) {
    struct statx status;
    if (statx(AT_FDCWD, place.c_str(), 0, 0, &status) == 0 &&
        (status.stx_attributes & STATX_ATTR_MOUNT_ROOT)) {
      break;
    }
  }
  return place;
}

}  // namespace rip::platform
