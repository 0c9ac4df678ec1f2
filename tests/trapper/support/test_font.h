// A font class whose glyphs are tents as wide as their code says, on a grid of 1000 units.
#pragma once

#include <string>
#include <vector>

#include "plugins/trapper/graphics/paint.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/text/show.h"

namespace rip::plugin::trapper {

// Builds glyphs with the library's own path calls and notes each build, so that a test can tell a
// cached glyph from a new one. Fonts made from `record` point back to this object, which must
// therefore outlive them.
struct TestFont final : GPS_font_class {
  // So 'd' (100) is 500 wide, 'e' 600, 'f' 700 and 'g' 800.
  static double width(uint8_t code) { return 500 + code % 4 * 100; }

  bool build_char(GPS_font& font, uint8_t code) override {
    return build_char_path(font, code) && GPSfill() == 0;
  }
  bool build_char_path(GPS_font& font, uint8_t code) override {
    built += std::string(font.font_name) + std::to_string(code) + " ";
    // The last two arguments serve vertical writing: the step to the next glyph, and where the
    // vertical origin lies in the glyph.
    GPSsetcachedevice2({width(code), 0}, char_box(font, code), {0, -1000}, {300, 800});
    GPSmoveto({0, -100});
    GPSlineto({width(code), 0});
    GPScurveto({400, 500}, {300, 700}, {200, 700});
    GPSclosepath();
    // '!' fails after its path is built, so a test can see what a failed glyph leaves behind.
    return code != '!';
  }
  GPS_box char_box(GPS_font&, uint8_t code) override { return {0, -100, width(code), 700}; }
  void release(GPS_font&) override { released++; }

  GPS_font_record record(std::string_view name) {
    GPS_font_record record;
    record.font_name = name;
    record.font_matrix = GPSscalematrix(0.001, 0.001);
    record.font_class = this;
    return record;
  }
  const GPS_scaled_font* define(std::string_view name) { return GPSdefinefont(name, record(name)); }

  std::string built;  // font and code of each glyph
  int released = 0;
};

inline int use_font(const GPS_scaled_font* font, double size) {
  return GPSsetfont(GPSmakefont(font, GPSscalematrix(size, size)));
}

}  // namespace rip::plugin::trapper
