// The list of defined fonts.
#include "plugins/trapper/graphics/text/fonts.h"

#include "plugins/trapper/graphics/text/text_state.h"

namespace rip::plugin::trapper {
namespace {

// Keeps the list of fonts that every other text operator draws on. Defining a font copies its
// record into the text state, and from then on callers hold pointers to its sizes, of which each
// font has one per distinct matrix. Finding goes by the newest definition of a name and then asks
// the finder, while scaling adds a size to the same font. These pointers stay good until
// GPS_text_shutdown frees all fonts, so it first takes them out of the graphics states.
const GPS_scaled_font* invalid_font() {
  GPS_set_error(GPSinvalidfont);
  return nullptr;
}

// A composite font needs descendants and one of the five mappings from 2 to 6. Any other font
// needs a class to build its glyphs, which the show operators call without checking.
bool is_valid(const GPS_font_record& record) {
  if (record.paint_type != 0 && record.paint_type != 2) return false;
  if (record.wmode != 0 && record.wmode != 1) return false;
  if (record.font_type != GPS_font_record::kComposite) return record.font_class != nullptr;
  return !record.fdep_vector.empty() && record.fmap_type >= kMap8_8 &&
         record.fmap_type <= kMapSubsVector;
}

const GPS_scaled_font* GPS_find_scaled_font(GPS_font& font, const GPS_matrix& matrix) {
  for (const Owned<GPS_scaled_font>& size : font.sizes) {
    if (size->matrix == matrix) return size.get();
  }
  // Each size is owned on its own, so handles given out earlier stay valid when the vector grows.
  font.sizes.push_back(make_owned<GPS_scaled_font>(GPS_scaled_font{&font, matrix}));
  return font.sizes.back().get();
}

}  // namespace

const GPS_scaled_font* GPSdefinefont(std::string_view name, const GPS_font_record& record) {
  if (record.font_type < -1 || record.font_type == 2 || record.font_type > 3) {
    gps_message("GPSdefinefont: can't handle FontType %d.\n", record.font_type);
  }
  if (!is_valid(record)) return invalid_font();
  GPS_text_state& text = *gps().text;
  GPS_font& font = *text.fonts.emplace_back(make_owned<GPS_font>(record));
  // This must be the first size made, because GPSfindfont answers the front of the list.
  const GPS_scaled_font* handle = GPS_find_scaled_font(font, font.font_matrix);
  // An older font of this name stays in the list, so its handles still work; only the name moves
  // on.
  text.newest_of_name[String(name)] = &font;
  if (font.font_class) font.font_class->defined(font);
  return handle;
}

const GPS_scaled_font* GPSfindfont(std::string_view name) {
  const GPS_text_state& text = *gps().text;
  const auto defined = text.newest_of_name.find(name);
  if (defined != text.newest_of_name.end()) return defined->second->sizes.front().get();
  const GPS_scaled_font* found = text.finder ? text.finder(name) : nullptr;
  return found ? found : invalid_font();
}

const GPS_scaled_font* GPSmakefont(const GPS_scaled_font* font, const GPS_matrix& matrix) {
  // The new matrix applies after the present one: with an identity font matrix, scaling by 2 and
  // then by 3 gives the very handle that scaling by 6 gives.
  return font ? GPS_find_scaled_font(*font->font, font->matrix * matrix) : invalid_font();
}

int GPSsetfont(const GPS_scaled_font* font) {
  if (!font) return GPS_set_error(GPSinvalidfont);
  gstate().font = font;
  return 0;
}

void GPSsetfontfinder(GPS_font_finder finder) {
  gps().text->finder = finder;
}

GPS_box GPS_font_char_bbox(uint8_t code, GPS_font& font) {
  return font.font_class ? font.font_class->char_box(font, code) : GPS_box{0, 0, 0, 0};
}

float GPS_font_char_query(uint8_t code, GPS_font& font) {
  return font.font_class ? font.font_class->char_query(font, code) : 0;
}

void GPS_text_shutdown() {
  GPS_text_state& text = *gps().text;
  gstate().font = nullptr;
  for (GPS_gstate& saved : gps().saved) saved.font = nullptr;
  for (const Owned<GPS_font>& font : text.fonts) {
    if (font->font_class) font->font_class->release(*font);
  }
  // Names and fonts go before the glyph families, since both the names and the fonts hold plain
  // pointers to what is freed here. The limits are kept, but the counters start again from zero.
  text.newest_of_name.clear();
  text.fonts.clear();
  text.cache.families.clear();
  text.cache.used = {};
}

}  // namespace rip::plugin::trapper
