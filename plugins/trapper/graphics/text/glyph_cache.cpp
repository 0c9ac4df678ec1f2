// Finding, keeping and dropping cached glyphs.
#include "plugins/trapper/graphics/text/glyph_cache.h"

#include "plugins/trapper/graphics/text/text_state.h"

namespace rip::plugin::trapper {
namespace {

// What a glyph counts for against the limits.
double bytes_for(double span_count) {
  // A glyph of 10 spans counts for 44 + 120 = 164 bytes.
  return 44 + 12 * span_count;
}
// The same sum is added when a glyph is kept and taken off when it is dropped, so a shape must not
// gain or lose spans while it is in the cache.
int64_t bytes_of(const CachedGlyph& glyph) {
  return int64_t(bytes_for(double(glyph.shape->spans.size())));
}

GlyphFamily& family_for(const GPS_font& font) {
  GlyphCache& cache = GPScachestatus();
  for (const Owned<GlyphFamily>& family : cache.families) {
    // A font with a negative id never shares, so the search ends at once and it gets a family of
    // its own.
    if (font.unique_id < 0) break;
    if (family->font_type == font.font_type && family->unique_id == font.unique_id) return *family;
  }
  return *cache.families.emplace_back(
      make_owned<GlyphFamily>(GlyphFamily{font.font_type, font.unique_id, {}}));
}

// Null when no further one is allowed.
GlyphSize* size_for(GlyphFamily& family, const GPS_matrix& matrix) {
  for (const Owned<GlyphSize>& size : family.sizes) {
    if (size->matrix == matrix) return size.get();
  }
  GlyphCache& cache = GPScachestatus();
  // The font is then left without a selected size: its glyphs are neither looked up nor kept, but
  // built anew each time they are shown.
  if (cache.used.sizes >= cache.limit.sizes) return nullptr;
  family.sizes.push_back(make_owned<GlyphSize>(GlyphSize{matrix, {}}));
  cache.used.sizes++;
  return family.sizes.back().get();
}

// Empties the family but leaves it in the list, so the fonts that point to it need not look for it
// again.
void delete_cache(GlyphFamily& family) {
  GlyphCounts& used = GPScachestatus().used;
  for (const Owned<GlyphSize>& size : family.sizes) {
    for (const auto& [index, glyph] : size->glyphs) used.bytes -= bytes_of(glyph);
    used.glyphs -= int64_t(size->glyphs.size());
    used.sizes--;
  }
  family.sizes.clear();
  // Several fonts may share the family, and all of them would otherwise point to a freed size.
  // Their tables by code may stay as they are, because they are not read without a selected size
  // and are cleared when the next one is selected.
  for (const Owned<GPS_font>& font : gps().text->fonts) {
    if (font->family == &family) font->selected = nullptr;
  }
}

}  // namespace

GlyphCache& GPScachestatus() {
  return gps().text->cache;
}

// Applies to glyphs that are still to be kept; those already in the cache stay.
int GPSsetcachelimit(int32_t glyph_bytes) {
  if (glyph_bytes < 0) return GPS_set_error(GPSrangecheck);
  GPScachestatus().glyph_byte_limit = glyph_bytes;
  return 0;
}

int GPSsetcacheparams(int32_t size, int32_t lower, int32_t upper) {
  if (size < 0 || lower < 0 || upper < 0) return GPS_set_error(GPSrangecheck);
  GlyphCache& cache = GPScachestatus();
  cache.limit.bytes = size;
  cache.glyph_byte_limit = upper;
  for (const Owned<GlyphFamily>& family : cache.families) {
    // Checked again before each family, oldest first. With a size of 1000 and families of 600, 500
    // and 300 bytes, only the first is dropped, which leaves 800.
    if (cache.used.bytes > size) delete_cache(*family);
  }
  return 0;
}

void GPS_select_font_matrix(GPS_font& font, const GPS_matrix& to_device) {
  // Translation is left out of the comparison, so moving text about does not change the size.
  if (font.selected && font.selected->matrix == to_device.linear()) return;
  font.font_class->select_matrix(font, to_device);
  if (!font.family) font.family = &family_for(font);
  font.selected = size_for(*font.family, to_device.linear());
  // The table points to glyphs of the former size, so it must not outlive the switch.
  font.glyph_of_code = {};
}

const CachedGlyph* GPS_find_cached_char(GPS_font& font, uint8_t code) {
  if (!font.selected) return nullptr;
  // The table by code saves the search by glyph index. A miss is not recorded, so a glyph that is
  // kept later is found at the next call.
  if (!font.glyph_of_code[code]) {
    const auto found = font.selected->glyphs.find(font.index_of(code));
    if (found != font.selected->glyphs.end()) font.glyph_of_code[code] = &found->second;
  }
  return font.glyph_of_code[code];
}

// Takes a double because callers also ask with an estimate, which may be fractional or very large.
// All three limits are strict: under a glyph limit of 164 bytes, one of 10 spans no longer fits.
bool GPS_cache_has_room(double span_count) {
  const GlyphCache& cache = GPScachestatus();
  const double bytes = bytes_for(span_count);
  return bytes < double(cache.glyph_byte_limit) &&
         double(cache.used.bytes) + bytes < double(cache.limit.bytes) &&
         cache.used.glyphs + 1 < cache.limit.glyphs;
}

void GPS_cache_char(GPS_font& font, uint8_t code, const CachedGlyph& glyph) {
  if (!font.selected || !GPS_cache_has_room(double(glyph.shape->spans.size()))) return;
  // A glyph that is already there stays, and the counters must not rise for it, or delete_cache
  // could never bring them back to zero.
  if (!font.selected->glyphs.emplace(font.index_of(code), glyph).second) return;
  GlyphCounts& used = GPScachestatus().used;
  used.bytes += bytes_of(glyph);
  used.glyphs++;
}

}  // namespace rip::plugin::trapper
