// What the graphics library keeps about text.
#pragma once

#include "plugins/trapper/graphics/text/fonts.h"
#include "plugins/trapper/graphics/text/glyph_cache.h"

namespace rip::plugin::trapper {

struct GlyphBuild;

struct GPS_text_state {
  Vec<Owned<GPS_font>> fonts;
  Map<String, GPS_font*> newest_of_name;
  GPS_font_finder finder = nullptr;
  GlyphCache cache;
  GlyphBuild* build = nullptr;  // the innermost glyph that is being built
};

}  // namespace rip::plugin::trapper
