// The graphics library's fonts, show operators and glyph cache.
#include <gtest/gtest.h>

#include "plugins/trapper/graphics/text/font_mapping.h"
#include "plugins/trapper/graphics/text/glyph_cache.h"
#include "tests/trapper/support/raster_device.h"
#include "tests/trapper/support/test_font.h"
#include "tests/trapper/support/test_host.h"

namespace rip::plugin::trapper {
namespace {

using namespace std::string_view_literals;

// Checks fonts, show operators and the glyph cache by the pixels painted, the place of the pen and
// the glyphs built. The members are made in their order, so the host has bound the engine before
// the constructor sets the device. The round widths of `TestFont` let expected numbers be worked
// out by hand, and its list of builds shows what the cache has spared.
class GpsText : public testing::Test {
 protected:
  GpsText() {
    GPSsetdevice(device_);
    // With no finder, a name that hasn't been defined can't be found.
    GPSsetfontfinder(nullptr);
  }

  static const GPS_scaled_font* composite(int32_t type,
                                          std::initializer_list<const GPS_scaled_font*> fonts,
                                          int32_t subs_width = 0,
                                          std::initializer_list<int32_t> ranges = {}) {
    GPS_font_record record;
    record.font_type = GPS_font_record::kComposite;
    record.fmap_type = type;
    record.fdep_vector = fonts;
    record.subs_width = subs_width;
    record.subs_vector = ranges;
    return GPSdefinefont("composite", record);
  }

  static void expect_pen_at(double x, double y) {
    EXPECT_LT(length(*GPScurrentpoint() - GPS_point{x, y}), 1e-9);
  }

  TestHost host_;
  RasterDevice device_;
  TestFont font_;
};

TEST_F(GpsText, DefiningAndFindingFonts) {
  font_.define("A");
  const GPS_scaled_font* second = font_.define("A");
  EXPECT_EQ(GPSfindfont("A"), second);
  // Equal matrices must give the same font object, not just an equal one.
  EXPECT_EQ(GPSmakefont(second, GPSscalematrix(9, 9)), GPSmakefont(second, GPSscalematrix(9, 9)));
  EXPECT_EQ(GPSsetfont(GPSfindfont("B")), -1);
  EXPECT_EQ(gps().error, GPSinvalidfont);
  for (const auto field : {&GPS_font_record::paint_type, &GPS_font_record::wmode}) {
    GPS_font_record record = font_.record("C");
    record.*field = 3;
    EXPECT_FALSE(GPSdefinefont("C", record));
  }
  EXPECT_FALSE(composite(7, {second}));
  GPSsetfont(second);
  GPS_text_shutdown();
  // Both definitions of "A" are released, the replaced one included; the refused "C" records don't
  // count.
  EXPECT_EQ(font_.released, 2);
  GPSmoveto({});
  EXPECT_EQ(GPSshow("a"), -1);
}

TEST_F(GpsText, WidthsAndAdjustments) {
  use_font(font_.define("A"), 20);
  // There is a font but no current point yet.
  EXPECT_EQ(GPSshow("d"), -1);
  EXPECT_NEAR(GPSstringwidth("def")->x, 10 + 12 + 14, 1e-9);
  EXPECT_EQ(device_.count(), 0u);
  GPSmoveto({5, 10});
  ASSERT_EQ(GPSawidthshow({"ded\0e"sv, {1, 2}, {7, 0}, 'd'}), 0);
  // The zero byte ends the string, so three glyphs are shown: widths 10 + 12 + 10, then 1 across
  // and 2 up for each of the three, and 7 more for each of the two 'd'.
  expect_pen_at(5 + 32 + 3 + 14, 16);
  EXPECT_EQ(device_.box(), (GPS_box{5, 8, 46, 28}));
  EXPECT_EQ(font_.built, "A100 A101 A102 ") << "measuring has built them for good";
  EXPECT_EQ(GPSshow("!"), -1);
  // The failed glyph must not leave its saved graphics state on the stack.
  EXPECT_EQ(gps().saved.size(), 1u);
}

TEST_F(GpsText, VerticalWriting) {
  GPS_font_record record = font_.record("V");
  record.wmode = 1;
  use_font(GPSdefinefont("V", record), 20);
  GPSmoveto({50, 90});
  GPSshow("dd");
  // Each glyph steps down 1000 units, or 20 at this size, so two lead from 90 to 50. The glyph's
  // origin is shifted by (6, 16), which puts the left edge at 44.
  expect_pen_at(50, 50);
  EXPECT_EQ(device_.box(), (GPS_box{44, 52, 54, 88}));
}

TEST_F(GpsText, CharpathGivesWhatShowPaints) {
  use_font(font_.define("A"), 20);
  GPSmoveto({10, 30});
  GPSshow("deg");
  const std::vector<bool> shown = device_.painted;
  device_.clear();
  GPSmoveto({10, 30});
  ASSERT_EQ(GPScharpath("deg"), 0);
  EXPECT_EQ(device_.count(), 0u);
  // The pen moves as for `GPSshow`: 10 + 12 + 16.
  expect_pen_at(10 + 38, 30);
  GPSfill();
  EXPECT_TRUE(device_.painted == shown);
}

TEST_F(GpsText, PixelsAreTheSameWithAndWithoutTheCache) {
  for (const int32_t wmode : {0, 1}) {
    GPS_font_record record = font_.record("A");
    record.wmode = wmode;
    const GPS_scaled_font* font = GPSdefinefont("A", record);
    for (const Figure& clip : {Figure(), rectangle(10, 20, 60, 70), circle(40, 50, 33)}) {
      std::vector<bool> pixels[2];
      for (const int cached : {0, 1}) {
        GPSinitgraphics();
        device_.clear();
        gstate().path = clip.path();
        GPSclip();
        // A limit of 0 comes first in each pair of runs and empties the cache, so the cached run
        // begins with nothing.
        GPSsetcacheparams(cached ? 1 << 20 : 0, 0, 100000);
        GPSconcat(GPSrotatematrix(20));
        use_font(font, 23.7);
        font_.built.clear();
        for (int line = 0; line < 5; line++) {
          GPSmoveto({line * 19.3 - 9, line * 21.7 - 3.1});
          GPSshow("defgdefg");
        }
        // Five lines of eight glyphs make 40 builds without the cache; with it, the four different
        // glyphs are built once each, wherever they fall on the pixels.
        EXPECT_EQ(std::ranges::count(font_.built, 'A'), cached ? 4 : 40);
        pixels[cached] = device_.painted;
      }
      // Keeps two blank pages from passing as equal.
      EXPECT_GT(device_.count(), 100u);
      EXPECT_TRUE(pixels[0] == pixels[1]) << wmode;
    }
  }
}

TEST_F(GpsText, CacheLimitsSharingAndPurging) {
  GPS_font_record record = font_.record("S");
  record.unique_id = 7;
  const GPS_scaled_font *one = GPSdefinefont("S", record), *twin = GPSdefinefont("T", record);
  const auto builds = [&](const GPS_scaled_font* font, double size, const char* text) {
    font_.built.clear();
    use_font(font, size);
    GPSmoveto({10, 10});
    GPSshow(text);
    return std::ranges::count(font_.built, ' ');
  };
  GlyphCache& cache = GPScachestatus();
  EXPECT_EQ(builds(one, 10, "dede"), 2);
  // The shared `unique_id` lets the twin use 'd' and 'e' of the first font, so just 'f' is built.
  EXPECT_EQ(builds(twin, 10, "def"), 1);
  EXPECT_EQ(builds(one, 11, "d"), 1);
  EXPECT_EQ(cache.used.glyphs, 4);
  cache.limit.sizes = 2;
  // Sizes 10 and 11 fill the limit of two, so size 12 isn't kept and 'd' is built both times.
  EXPECT_EQ(builds(one, 12, "dd"), 2);
  cache.limit.glyphs = 6;
  // 'e' still fits as the fifth glyph and is built once; 'f' would be the sixth, isn't kept, and
  // is built twice.
  EXPECT_EQ(builds(one, 11, "eeff"), 3);
  EXPECT_EQ(GPSsetcachelimit(-1) + GPSsetcacheparams(1, -1, 1), -2);
  // One byte less than is in use forces the cache to be emptied, as the zeros below show.
  ASSERT_EQ(GPSsetcacheparams(int32_t(cache.used.bytes) - 1, 0, 10000), 0);
  EXPECT_EQ(cache.used.bytes + cache.used.glyphs + cache.used.sizes, 0);
  EXPECT_EQ(builds(twin, 10, "dd"), 1) << "what the other font had selected is gone";
  EXPECT_EQ(builds(one, 80, "dd"), 2) << "too large for the cache now";
}

TEST_F(GpsText, CompositeFonts) {
  const GPS_scaled_font *a = font_.define("A"), *b = font_.define("B"), *c = font_.define("C");
  const GPS_scaled_font* pairs = composite(kMap8_8, {b, c});
  // A zero character code ends a string without an error, as the first case shows with the pair 0
  // 0. In the case with ranges 200 and 800, bytes 1 and 205 make 461; less 200 that is 261, which
  // `pairs` splits into font 1 and code 5, hence C5.
  const struct {
    const GPS_scaled_font* root;
    std::string_view string, expected;
  } cases[] = {
      {pairs, "\0\5\1\0\1\377\0\0\1\1"sv, "B5 C0 C255 "},
      {pairs, "\2\5", "error"},
      {pairs, "\1", "error"},
      {composite(kMapEscape, {a, b}), "\7\377\1\101\102\377\0\3"sv, "A7 B65 B66 A3 "},
      {composite(kMapEscape, {a, b}), "\377\377\1", "error"},
      {composite(kMap1_7, {a, b}), "\5\205\200", "A5 B5 B0 "},
      {composite(kMap9_7, {a, b, c}), "\0\5\0\205\1\6"sv, "A5 B5 C6 "},
      {composite(kMapSubsVector, {a, b}, 0, {10, 30}), "\11\12\35\36", "A9 B0 B19 error"},
      {composite(kMapSubsVector, {a, pairs}, 1, {200, 800}), "\0\7\1\315"sv, "A7 C5 "},
      {composite(kMapEscape, {a, pairs}), "\377\1\0\4\1\5\377\0\6"sv, "B4 C5 A6 "},
      {composite(kMapEscape, {a, composite(kMapEscape, {b, c})}), "\377\1\4\377\1\5\377\377\0\6"sv,
       "B4 C5 A6 "},
      {composite(kMap8_8, {a, composite(kMap1_7, {b, c})}), "\1\205\0\2"sv, "C5 A2 "},
  };
  for (const auto& [root, string, expected] : cases) {
    FontMapping mapping(*root, string);
    std::string seen;
    while (const auto character = mapping.next()) {
      seen += std::string(character->font.font->font_name) + std::to_string(character->code) + " ";
    }
    // A failure ends the walk like the end of the string does, so the characters before it are
    // still seen and the flag tells the two apart.
    EXPECT_EQ(seen + (mapping.failed() ? "error" : ""), expected);
  }
  // A descendant's matrix comes before the root's, translation included.
  use_font(composite(kMap8_8, {a, GPSmakefont(b, {2, 0, 0, 2, 0, 1})}), 10);
  GPSmoveto({10, 10});
  ASSERT_EQ(GPSshow("\0d\1d"sv), 0);
  // 'd' is 5 wide in the first font and 10 in the doubled second. The shift of 1 is scaled by the
  // size to 10, so the second glyph stands on 20 and reaches 34.
  expect_pen_at(25, 10);
  EXPECT_EQ(device_.box(), (GPS_box{10, 9, 25, 34}));
}

TEST_F(GpsText, AGlyphThatShowsItselfEndsWithAnError) {
  struct Endless : GPS_font_class {
    bool build_char(GPS_font&, uint8_t) override {
      GPSsetcachedevice({}, {0, 0, 9, 9});
      GPSmoveto({});
      // Passes the failure of the inner show outwards, so the error met at the deepest level
      // reaches the outermost call.
      return GPSshow("a") == 0;
    }
  } endless;
  GPS_font_record record;
  record.font_class = &endless;
  GPSsetfont(GPSdefinefont("E", record));
  GPSmoveto({});
  EXPECT_EQ(GPSshow("a"), -1);
  EXPECT_EQ(gps().error, GPSlimitcheck);
}

}  // namespace
}  // namespace rip::plugin::trapper
