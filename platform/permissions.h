// Whether a file may be executed.
#pragma once

#include <string>

#include "platform/error.h"

namespace rip::platform {

// Those who may read `path` may execute it where they may execute `model`.
Error make_executable_like(const std::string& model, const std::string& path);

}  // namespace rip::platform
