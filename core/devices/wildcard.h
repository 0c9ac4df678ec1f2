// Names against patterns: "*" is any run of bytes, "?" any one, a backslash takes the next as it
// is.
#pragma once

#include <string_view>

namespace rip {

bool wildcard_match(std::string_view pattern, std::string_view name);
// The same where the name may carry backslashes of its own, which do not count.
bool wildcard_match_escaped(std::string_view pattern, std::string_view name);

}  // namespace rip
