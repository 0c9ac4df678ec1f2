// Fonts, and the operators that define, find and scale them.
#pragma once

#include <string_view>

#include "plugins/trapper/graphics/gstate.h"

namespace rip::plugin::trapper {

struct GPS_font;

// How the glyphs of a font are made. It must last as long as the font.
class GPS_font_class {
 public:
  virtual void defined(GPS_font&) {}
  // Before the font is used at another size; the matrix leads from glyphs to the device.
  virtual void select_matrix(GPS_font&, const GPS_matrix&) {}
  // Declares the metrics with GPSsetcachedevice, then paints.
  virtual bool build_char(GPS_font& font, uint8_t code) = 0;
  // Likewise, but leaves the outline in the current path.
  virtual bool build_char_path(GPS_font&, uint8_t /*code*/) { return true; }
  virtual void release(GPS_font&) {}
  // In the glyph's space.
  virtual GPS_box char_box(GPS_font&, uint8_t /*code*/) { return {0, 0, 0, 0}; }
  // A number that the definer keeps with a character.
  virtual float char_query(GPS_font&, uint8_t /*code*/) { return 0; }

 protected:
  ~GPS_font_class() = default;
};

// A font at a size. There is one for each matrix, and it lives as long as the font.
struct GPS_scaled_font {
  GPS_font* font;
  GPS_matrix matrix;  // from glyphs to user space
};

enum FMapType : int32_t {
  kMap8_8 = 2,
  kMapEscape = 3,
  kMap1_7 = 4,
  kMap9_7 = 5,
  kMapSubsVector = 6
};

// What the definer of a font says.
struct GPS_font_record {
  static constexpr int32_t kComposite = 0;

  int32_t font_type = -1;  // -1, 0, 1 or 3
  GPS_matrix font_matrix;
  String font_name;  // what devices call it
  int32_t wmode = 0;
  // Glyph indices by code, or in a composite font descendants by font number. Empty: the code.
  Vec<int16_t> encoding;
  int32_t unique_id = -1;  // from 0 on, fonts of one type with the same share their cached glyphs
  int32_t paint_type = 0;
  GPS_font_class* font_class = nullptr;

  int32_t fmap_type = 1;
  Vec<const GPS_scaled_font*> fdep_vector;
  int32_t subs_width = 0;    // 0 for codes of one byte, 1 for two
  Vec<int32_t> subs_vector;  // where the range of each descendant ends

  // Negative: none.
  int32_t index_of(size_t code) const {
    return encoding.empty() ? int32_t(code) : code < encoding.size() ? encoding[code] : -1;
  }
};

struct GlyphFamily;
struct GlyphSize;
struct CachedGlyph;

struct GPS_font : GPS_font_record {
  explicit GPS_font(const GPS_font_record& record) : GPS_font_record(record) {}

  Vec<Owned<GPS_scaled_font>> sizes;  // the first has the font's own matrix
  // The font's way into the glyph cache, which clears it when it drops anything.
  GlyphFamily* family = nullptr;
  GlyphSize* selected = nullptr;
  std::array<const CachedGlyph*, 256> glyph_of_code = {};
};

// For names that no defined font has.
using GPS_font_finder = const GPS_scaled_font* (*)(std::string_view name);

// Those that answer a font answer null with GPSinvalidfont.
const GPS_scaled_font* GPSdefinefont(std::string_view name, const GPS_font_record& record);
const GPS_scaled_font* GPSfindfont(std::string_view name);
const GPS_scaled_font* GPSmakefont(const GPS_scaled_font* font, const GPS_matrix& matrix);
int GPSsetfont(const GPS_scaled_font* font);
inline const GPS_scaled_font* GPScurrentfont() {
  return gstate().font;
}
void GPSsetfontfinder(GPS_font_finder finder);

GPS_box GPS_font_char_bbox(uint8_t code, GPS_font& font);
float GPS_font_char_query(uint8_t code, GPS_font& font);

// Frees all fonts and cached glyphs. Text can be shown again once new fonts are defined.
void GPS_text_shutdown();

}  // namespace rip::plugin::trapper
