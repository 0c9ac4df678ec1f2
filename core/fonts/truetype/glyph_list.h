// The names of glyphs for Unicode characters.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip {

// Empty for a character that has none.
std::string_view glyph_name_for_code(uint32_t code);

}  // namespace rip
