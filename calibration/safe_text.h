// Texts from profiles and operators, made harmless for files that will be run as PostScript.
#pragma once

#include <string>
#include <string_view>

namespace rip {

// For one line of a comment: printable ASCII, and none of the marks that readers of such files
// search for.
std::string comment_text(std::string_view text);
// A literal with its parentheses, of printable ASCII without a percent sign.
std::string ascii_string(std::string_view text);
// One that the reader of configurations takes too, which knows no octal escapes.
std::string record_string(std::string_view text);

}  // namespace rip
