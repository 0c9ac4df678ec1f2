// A font class whose boxes and outlines come from the program.
#include "plugins/trapper/front/glyph_font.h"

#include <string>

#include "plugins/trapper/front/calls.h"
#include "plugins/trapper/graphics/paint.h"
#include "plugins/trapper/graphics/text/show.h"
#include "plugins/trapper/primitives/rip_queries.h"

namespace rip::plugin::trapper {
namespace {

// Lets the graphics library show the program's glyphs as characters of its own fonts. select_glyph
// puts a glyph into a slot of a numbered font and makes that font current; when the library then
// asks the font class for a box, an outline or a value, the callbacks are called with the glyph in
// that slot. So a code means something only after select_glyph has filled its slot.
constexpr int32_t kGlyphsInFont = 255;

class GlyphFont final : public GPS_font_class {
 public:
  bool build_char(GPS_font& font, uint8_t code) override {
    return build_char_path(font, code) && GPSfill() == 0;
  }

  bool build_char_path(GPS_font& font, uint8_t code) override {
    const GPS_box box = char_box(font, code);
    // As in PostScript, the advance and box must be declared before the character is painted. The
    // advance is simply the size of the box.
    if (GPSsetcachedevice({box.width(), box.height()}, box) < 0) return false;
    replay_glyph_outline(glyphs[code]);
    return true;
  }

  void release(GPS_font&) override { PoolDeleter()(this); }

  GPS_box char_box(GPS_font&, uint8_t code) override {
    double box[4] = {};
    if (callbacks().trapcb_glyph_bbox(glyphs[code], box) <= 0) ve_fail(VE_FAILED);
    const GPS_point low = point_from_rip(box[0], box[1]), high = point_from_rip(box[2], box[3]);
    return {low.x, low.y, high.x, high.y};
  }

  float char_query(GPS_font&, uint8_t code) override {
    float size = 0;
    if (callbacks().trapcb_glyph_value(glyphs[code], &size) <= 0) ve_fail(VE_FAILED);
    return size;
  }

  std::array<TrapGlyph, 256> glyphs = {};
};

}  // namespace

const GPS_scaled_font* create_glyph_font(std::string_view name) {
  GPS_font_record record;
  record.font_name = name;
  record.font_class = create<GlyphFont>();
  return GPSdefinefont(name, record);
}

std::optional<char> select_glyph(int32_t index, TrapGlyph glyph) {
  if (index < 0 || GPSsetfont(GPSfindfont(std::to_string(index / kGlyphsInFont))) < 0) return {};
  // Codes run from 1 to 255 and 0 is not handed out: index 254 is code 255 of font "0", index 255
  // is code 1 of font "1".
  const int32_t code = index % kGlyphsInFont + 1;
  static_cast<GlyphFont*>(GPScurrentfont()->font->font_class)->glyphs[size_t(code)] = glyph;
  return char(code);
}

}  // namespace rip::plugin::trapper
