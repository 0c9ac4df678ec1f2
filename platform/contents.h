// Files that are read and written as a whole.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/error.h"

namespace rip::platform {

// A larger file than `most` is `invalid`.
Error read_contents(const std::string& path, std::string& text, int64_t most = INT64_MAX);
// On the disk itself.
Error write_contents(const std::string& path, std::string_view text);
// Writes them beside the file, which stays as it was when that fails.
Error replace_contents(const std::string& path, std::string_view text);

}  // namespace rip::platform
