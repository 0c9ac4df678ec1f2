// Some settings have a file or a folder of their name.
#pragma once

#include <string_view>

namespace rip {

// Any other name can be escaped.
inline bool can_name_a_file(std::string_view name) {
  return name != "." && name != "..";
}

}  // namespace rip
