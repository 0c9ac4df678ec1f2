// String literals as PostScript reads them, for texts that the program writes into jobs and files.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace rip {

// With its parentheses; nothing in the text can end it early.
std::string PutPsString(std::string_view text);
// Takes white space and one literal off the front. Only octal escapes stand for another character.
std::optional<std::string> ParsePsString(std::string_view& text);

void skip_white_space(std::string_view& text);

}  // namespace rip
