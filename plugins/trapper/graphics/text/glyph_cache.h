// Glyphs that have been built, as shapes about their origin: by font, size and glyph index.
#pragma once

#include "plugins/trapper/graphics/text/fonts.h"

namespace rip::plugin::trapper {

// Distances are in device space.
struct CachedGlyph {
  std::array<GPS_point, 2> width;  // for each writing mode
  GPS_point vertical_origin;
  ShapeRef shape;
};

struct GlyphSize {
  GPS_matrix matrix;  // without translation
  Map<int32_t, CachedGlyph> glyphs;
};

struct GlyphFamily {
  int32_t font_type;
  int32_t unique_id;
  Vec<Owned<GlyphSize>> sizes;
};

struct GlyphCounts {
  int64_t bytes = 0;
  int64_t sizes = 0;
  int64_t glyphs = 0;
};

struct GlyphCache {
  Vec<Owned<GlyphFamily>> families;
  GlyphCounts used;
  GlyphCounts limit = {INT32_MAX, INT32_MAX, INT32_MAX};
  int64_t glyph_byte_limit = INT32_MAX;
};

// The counters and the limits.
GlyphCache& GPScachestatus();
int GPSsetcachelimit(int32_t glyph_bytes);
// Drops whole families until the rest fits `size`.
int GPSsetcacheparams(int32_t size, int32_t lower, int32_t upper);

// Says at which size the font's glyphs are looked for and kept from now on.
void GPS_select_font_matrix(GPS_font& font, const GPS_matrix& to_device);
const CachedGlyph* GPS_find_cached_char(GPS_font& font, uint8_t code);
bool GPS_cache_has_room(double span_count);
// Keeps the glyph if there is room.
void GPS_cache_char(GPS_font& font, uint8_t code, const CachedGlyph& glyph);

}  // namespace rip::plugin::trapper
