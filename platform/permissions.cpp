// Whether a file may be executed.
#include "platform/permissions.h"

#include <sys/stat.h>

#include <cerrno>

namespace rip::platform {

// Shifted right by two, the read bits of `path` become the matching execute bits, and those of
// them that `model` has are added: 0640 beside a model of 0755 becomes 0750.
Error make_executable_like(const std::string& model, const std::string& path) {
  struct stat like, status;
  if (stat(model.c_str(), &like) != 0 || stat(path.c_str(), &status) != 0) {
    return error_from_errno(errno);
  }
  const mode_t mode = status.st_mode & 07777, readers = (mode & 0444) >> 2;
  const mode_t wanted = mode | (like.st_mode & readers);
  if (wanted == mode || chmod(path.c_str(), wanted) == 0) return Error::none;
  return error_from_errno(errno);
}

}  // namespace rip::platform
