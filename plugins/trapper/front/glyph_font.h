// The program's glyphs as fonts of the graphics library, 255 to a font, named "0", "1" and so on.
#pragma once

#include <string_view>

#include "framework/plugin_records.h"
#include "plugins/trapper/graphics/text/fonts.h"

namespace rip::plugin::trapper {

// A font finder: makes the font of that name.
const GPS_scaled_font* create_glyph_font(std::string_view name);

// Makes the glyph's font the current one, and tells its character there; nothing on a failure.
std::optional<char> select_glyph(int32_t index, TrapGlyph glyph);

}  // namespace rip::plugin::trapper
