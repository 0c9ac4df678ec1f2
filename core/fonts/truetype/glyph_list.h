// The names of glyphs for Unicode characters.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip {

// Empty for a character that has none.
std::string_view glyph_name_for_code(uint32_t code);
// 0 for a name that is not in the list.
uint32_t code_for_glyph_name(std::string_view name);

}  // namespace rip
