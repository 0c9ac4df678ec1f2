// Where volumes are mounted.
#pragma once

#include <string>

namespace rip::platform {

// Of the volume on which the absolute path lies, or would lie if it were made; "/" at last. While
// it isn't mounted the answer is another.
std::string mount_point(const std::string& path);

}  // namespace rip::platform
