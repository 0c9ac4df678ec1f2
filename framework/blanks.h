// Text without the white space around it. Names get some along with what is pasted.
#pragma once

#include <algorithm>
#include <string_view>

namespace rip {

constexpr std::string_view without_blanks_around(std::string_view text) {
  constexpr std::string_view kBlanks = " \t\r\n";
  const size_t start = std::min(text.find_first_not_of(kBlanks), text.size());
  return text.substr(start, text.find_last_not_of(kBlanks) + 1 - start);
}

}  // namespace rip
