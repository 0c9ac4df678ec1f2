// Lists of glyph names, written as one text.
#pragma once

#include <array>
#include <string_view>

namespace rip {

// A space follows each name, and "-" stands for .notdef. A wrong count does not compile.
template <size_t kCount>
consteval std::array<std::string_view, kCount> name_list(std::string_view text) {
  std::array<std::string_view, kCount> names;
  for (std::string_view& name : names) {
    size_t end = text.find(' ');
    if (end == std::string_view::npos) throw "too few names";
    name = text.substr(0, end) == "-" ? ".notdef" : text.substr(0, end);
    text.remove_prefix(end + 1);
  }
  if (!text.empty()) throw "too many names";
  return names;
}

}  // namespace rip
