// A folder's names without regard to case.
#pragma once

#include <string>

namespace rip::platform {

// The first name in the folder, by its bytes, that differs from `name` in case only.
bool find_without_case(const std::string& folder, const std::string& name, std::string& found);

}  // namespace rip::platform
