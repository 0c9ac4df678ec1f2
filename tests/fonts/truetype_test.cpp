// TrueType fonts made for the purpose: arithmetic, instructions, components, and what is broken.
#include "core/fonts/truetype/glyph_list.h"
#include "core/fonts/truetype/tt_font_info.h"
#include "core/fonts/truetype/tt_math.h"
#include "tests/fonts/fixture.h"
#include "tests/fonts/font_builders.h"

namespace rip {
namespace {

TEST(TrueTypeMath, rounds_and_saturates) {
  EXPECT_EQ(tt_fix_mul(INT32_MAX, -INT32_MAX), INT32_MIN);
  EXPECT_EQ(tt_fix_div(-1, 0), INT32_MIN);
  EXPECT_EQ(tt_f26_div(64, 0), INT32_MAX);
  EXPECT_EQ(tt_f26_mul(50000, 64), 50000);
  EXPECT_EQ(tt_short_frac_mul(-3, kUnitOne / 2), -2);
  EXPECT_EQ(tt_unit_vector({-3000000, 4000000}), (TtVector{-9830, 13107}));
  // Plain arithmetic gives 286, less than a fiftieth of the 16384 that stands for one. Moves are
  // divided by such a product, so a tiny one would throw points far off; one is used in its place.
  EXPECT_EQ(tt_vectors_dot({kUnitOne, 0}, {286, 16381}), kUnitOne);
  EXPECT_EQ(TtScale(12 << 16, 1000)(1000), 768);
  EXPECT_EQ(TtScale(12 << 16, 1000)(-1), -1);
  using enum TtRounding::Kind;
  // Values are 64ths of a pixel. -32 is exactly half a pixel and goes away from zero to -64; the
  // double grid has steps of 32, so 17 goes to 32; `down` goes toward zero, so -63 becomes 0.
  const std::tuple<TtRounding, int, int> kRounded[] = {
      {{grid}, 31, 0},
      {{grid}, -32, -64},
      {{half_grid}, -1, -32},
      {{double_grid}, 17, 32},
      {{up}, 1, 64},
      {{down}, -63, 0},
      {tt_set_super_round(super, 0x49), 24, 64},
      {tt_set_super_round(super, 0x71), 3, 48},
      {tt_set_super_round(super45, 0x48), 100, 91}};
  for (auto [rounding, value, rounded] : kRounded)
    EXPECT_EQ(rounding.round(value), rounded) << value;
}

// In units of an em of 1000: at size 1000 a unit is a pixel and the sides are 100 long, while at
// size 10 they are 1 pixel, or 64 in the numbers that instructions use.
const std::vector<std::pair<int, int>> kTriangle = {{0, 0}, {100, 0}, {0, 100}};

std::string push(std::initializer_list<int64_t> values) {
  return numbers(1, {0x41, size_of(values)}) + numbers(2, values);
}
std::string ops(std::initializer_list<int64_t> codes) {
  return numbers(1, codes);
}

// The helpers build on each other: computed calls instructed, which calls define and then draw. A
// test that calls draw itself needs a font defined before; after instructed or computed it draws
// the font that they left as /T.
class TrueTypeTest : public FontsTest {
 protected:
  // As /T, in which a code is a glyph index; in strings that tables cross, of odd and even length.
  void define(const SfntBuilder& font, const std::string& entries = "") {
    ASSERT_TRUE(define_bytes("sfnt", font.file()));
    // Byte 30 is in two strings: the first has 31 bytes, and the last byte of an odd string is
    // padding that doesn't count. The second begins at 30 and the third at 160, so the data joins
    // without a gap. The font needs at least 160 bytes.
    ASSERT_EQ(
        outcome("/T << /FontType 42 /FontMatrix [1 0 0 1 0 0] /Encoding [/.notdef /a /b /c] "
                "/CharStrings << /.notdef 0 /a 1 /b 2 /c 3 >> /sfnts [sfnt 0 31 getinterval () "
                "sfnt 30 130 getinterval sfnt 160 sfnt length 160 sub getinterval] " +
                entries + " >> definefont pop"),
        "");
  }
  // The size goes into the program as it is, so a matrix works as well as a number. The glyph is
  // the second digit of a hexadecimal code, which limits it to 0 to 9.
  std::string draw(int glyph, const std::string& size = "1000") {
    return outline("/T " + size + " selectfont <0" + std::to_string(glyph) + "> false charpath");
  }
  // A triangle of 1 pixel, after these instructions.
  std::string instructed(const std::string& program, const std::string& prep = "",
                         const std::string& size = "10") {
    // Its `maxp` counts fewer functions.
    std::string functions = push({40, 0}) + ops({0x2C}) + push({0}) + ops({0x2B, 0x2D}) +  // itself
                            ops({0x2C}) + push({64}) + ops({0x60, 0x2D}) +  // adds a pixel
                            push({0x91}) + ops({0x89, 0x20, 0x60, 0x2D});   // doubles
    // The 40 pushed first waits under the 0 and numbers the second function. At size 10 the two
    // control values, 140 and 500 units, are 1.4 and 5 pixels; cases below rely on both.
    define({{"", simple_glyph(kTriangle, program)},
            {{"fpgm", functions}, {"prep", prep}, {"cvt ", numbers(2, {140, 500})}}});
    return draw(1, size);
  }
  // What instructions leave on the stack, in pixels: the second point is put there.
  std::string computed(const std::string& program, const std::string& prep = "") {
    // The 1 lies under the result as the number of the point whose x is then set. From "0,0 3,0
    // ..." this cuts out "3"; a text with another start, such as an error's name, comes back whole
    // so that a failure shows it.
    std::string points = instructed(push({1}) + program + ops({0x01, 0x48}), prep);
    return points.starts_with("0,0 ") ? points.substr(4, points.find(',', 4) - 4) : points;
  }
};

TEST_F(TrueTypeTest, instructions_compute) {
  // 128 times 96 is 2 times 1.5 pixels, thus 3. A plain 1 would be only a 64th of a pixel, so it
  // is multiplied by 4096, which is 64 pixels, to show as 1. ROLL turns 64, 128, 192 into 128,
  // 192, 64; then 192 - 64 + 128 is 256, or 4.
  const std::pair<std::string, const char*> kCases[] = {
      {push({128, 96}) + ops({0x63}), "3"},                                             // MUL
      {push({95}) + ops({0x56}) + push({4096}) + ops({0x63}), "1"},                     // ODD
      {push({0}) + ops({0x58, 0x40, 1, 0x59, 0x1B}) + push({128}) + ops({0x59}), "2"},  // IF
      {push({64, 3, 40}) + ops({0x2A}), "4"},                                           // LOOPCALL
      {push({192}) + ops({0x91}), "6"},                       // a defined instruction
      {push({192, 3}) + ops({0x2B}), "3"},                    // a function that never was
      {push({64, 2}) + ops({0x1C, 0x65}), "1"},               // JMPR over NEG
      {push({64, 128, 192}) + ops({0x8A, 0x61, 0x60}), "4"},  // ROLL
      {push({1}) + ops({0x45}), "5"},                         // RCVT
      {push({2, 300}) + ops({0x42}) + push({2}) + ops({0x43, 0x68}), "5"},  // WS RS ROUND
      {ops({0x4B}) + push({4096}) + ops({0x63}), "10"},                     // MPPEM
      {push({7}) + ops({0x88}) + push({4096}) + ops({0x63}), "1"},          // GETINFO
      {ops({0x28}), "5"},                                                   // the advance
      {push({1, 64}) + ops({0x38}) + push({1, 0}) + ops({0x49}), "2"},      // MD as it is now ...
      {push({1, 64}) + ops({0x38}) + push({1, 0}) + ops({0x4A}), "1"},      // ... and as it was
      {push({0x1F, 1, 1}) + ops({0x73}) + push({1}) + ops({0x45}), "6"}};   // DELTAC1
  for (const auto& [program, result] : kCases) {
    EXPECT_EQ(computed(program), result) << testing::PrintToString(program);
  }
}

TEST_F(TrueTypeTest, instructions_move_points) {
  // MIRP takes control value 0, 1.4 pixels, but not value 1: 5 is too far from the 1 pixel of the
  // outline. FLIPPT makes the corner the control point of a quadratic curve; as a cubic one it has
  // control points two thirds of the way there, 0.67,0 and 0.67,0.33.
  const std::pair<std::string, const char*> kCases[] = {
      {push({1, 0}) + ops({0xE0}), "0,0 1.41,0 0,1 0,0"},         // MIRP
      {push({1, 1}) + ops({0xE4}), "0,0 1,0 0,1 0,0"},            // ... beyond the cut-in
      {push({2}) + ops({0xC8}), "0,0 1,0 1,1 0,0"},               // MDRP keeps the least distance
      {push({1, 2}) + ops({0x27}), "0,0 0.5,0 0.5,1 0,0"},        // ALIGNPTS
      {push({1, 128}) + ops({0x38, 0x31}), "2,0 3,0 2,1 2,0"},    // IUP after one point has moved
      {push({0, 0, 1, 1, 2}) + ops({0x0F}), "1,0 1,0 0,1 1,0"},   // ISECT
      {push({1}) + ops({0x80}), "0,0 0.67,0 0.67,0.33 0,1 0,0"},  // FLIPPT
      {push({1, 20}) + ops({0x00, 0x38}) + push({1}) + ops({0x7F}), "0,0 1,0 0,1 0,0"},  // AA
      {push({0x1F, 99, 5}) + ops({0x5D, 0x39}), "0,0 1,0 0,1 0,0"},  // slips that fonts have
      {push({99}) + ops({0x1C}), "0,0 1,0 0,1 0,0"},                 // ... like this jump
      // Exceptions that are out of order are not found.
      {push({0x1F, 0, 0x0F, 0, 0x0F, 0, 0x1F, 1, 0x1F, 2, 5}) + ops({0x5D}), "0,0 2,0 1,1 0,0"}};
  for (const auto& [program, points] : kCases) {
    EXPECT_EQ(instructed(program), points) << testing::PrintToString(program);
  }
}

TEST_F(TrueTypeTest, the_control_value_program_sets_the_stage) {
  const std::string up = ops({0x7C}), shift = push({1, 64}) + ops({0x38});
  // 70 is a little over a pixel. Rounding up, as the control value program has set it, gives 128;
  // when its settings are put aside in the next line, rounding to the nearest pixel gives 64.
  EXPECT_EQ(computed(push({70}) + ops({0x68}), up), "2");
  EXPECT_EQ(computed(push({70}) + ops({0x68}), up + push({2, 2}) + ops({0x8E})), "1");
  EXPECT_EQ(instructed(shift, push({1, 1}) + ops({0x8E})), "0,0 1,0 0,1 0,0");
  EXPECT_EQ(instructed(shift, "", "1"), "0,0 0.09,0 0,0.09 0,0");
  // What a glyph writes is gone with it.
  EXPECT_EQ(computed(push({0, 0}) + ops({0x43}) + push({64}) + ops({0x60, 0x42}) + push({0}) +
                     ops({0x43})),
            "1");
  // This draws the font that computed left, so the same program runs again. It adds 64 to what it
  // finds stored; had the first sum stayed, the point would now be at 2.
  EXPECT_EQ(draw(1, "10"), "0,0 1,0 0,1 0,0");
}

TEST_F(TrueTypeTest, broken_instructions_end_the_glyph) {
  // Jumps count from the jump itself. Pushing one value takes four bytes, so -4 leads back to that
  // push, and -8 to the push of the 1 before it, which leaves one more value on the stack in each
  // round.
  const std::string kPrograms[] = {
      ops({0x2D}),
      ops({0x92}),
      ops({0x40, 5, 1}),
      push({0}) + ops({0x58}),               // no EIF
      push({0}) + ops({0x2B}),               // endless calls
      push({99}) + ops({0x2B}),              // no such function
      push({-4}) + ops({0x1C}),              // an endless loop
      push({1}) + push({-8}) + ops({0x1C}),  // ... that fills the stack
      push({-99}) + ops({0x1C}),
      push({2}) + ops({0x13}),
      push({0, 32767, 32767}) + ops({0x63, 0x81}),  // an endless range
      push({2}) + ops({0x2C, 0x2D})};               // a definition in a glyph
  for (const std::string& program : kPrograms) {
    EXPECT_EQ(instructed(program), "invalidfont") << testing::PrintToString(program);
  }
  EXPECT_EQ(instructed("", ops({0x2D})), "invalidfont");
  EXPECT_EQ(instructed(""), "0,0 1,0 0,1 0,0");
  // Without any functions those that a glyph calls have been lost on the way.
  define({{"", simple_glyph(kTriangle, push({1, 640}) + ops({0x38}) + push({99}) + ops({0x2B}))}});
  // The shift by 640 came before the failing call, yet the point is back in its place: the glyph
  // is drawn as if it had no instructions. Where the font has functions, the same call is an
  // error.
  EXPECT_EQ(draw(1, "10"), "0,0 1,0 0,1 0,0");
}

// As in fonts that many jobs bring: whole families would not print otherwise.
TEST_F(TrueTypeTest, what_a_font_lacks_reads_as_nothing_and_moves_nothing) {
  const std::string away = push({9}) + ops({0x10});  // the reference point
  const std::string kHarmless[] = {
      ops({0x21}),
      push({5}) + ops({0x25, 0x61, 0x23, 0x21, 0x21, 0x26}),
      push({7}) + ops({0x2E}),
      push({5}) + ops({0x34}),
      push({0x1F, 2, 1}) + ops({0x73}),
      push({0, 30000}) + ops({0x81}),
      away + push({1, 0}) + ops({0xE0}),
      away + push({1}) + ops({0x3C}),
      away + push({1, 640}) + ops({0x3A}),
      push({1, 9}) + ops({0x06}) + push({1, 0}) + ops({0x0E, 0x4A, 0x21}),
      push({1, 0, 9, 0, 2}) + ops({0x0F}),
      push({9}) + ops({0x12}) + push({1}) + ops({0x32})};
  for (const std::string& program : kHarmless) {
    EXPECT_EQ(instructed(program), "0,0 1,0 0,1 0,0") << testing::PrintToString(program);
  }
  // The loop count is 64, but few points are on the stack. After the swap the shift is 1, a 64th
  // of a pixel: point 2 goes to 0.02, point 9 is passed over, and the empty stack ends the loop.
  EXPECT_EQ(instructed(push({9, 1, 2, 64}) + ops({0x17, 0x23, 0x38})), "0,0 1,0 0.02,1 0,0");
  EXPECT_EQ(instructed(push({1, 9, 2, 64, 3}) + ops({0x17, 0x38})), "0,0 2,0 1,1 0,0");  // SHPIX
  EXPECT_EQ(computed(push({64, 9, 640}) + ops({0x42}) + push({9}) + ops({0x43, 0x60}) + push({9}) +
                     ops({0x45, 0x60}) + push({9}) + ops({0x46, 0x60}) + push({9, 1}) +
                     ops({0x49, 0x60})),
            "1");
}

TEST_F(TrueTypeTest, components) {
  // With point numbers instead of offsets, point 2 of the new part, 0,100, is laid on point 1 of
  // the outline so far, 100,0, so the part moves by 100,-100. Instructions see the parts as one
  // row of points: 4 is the second point of the second part, moved from 400 to 410.
  const std::pair<std::string, const char*> kCases[] = {
      {composite_glyph({3, 2, 10, 20}), "210,20 260,20 210,70 210,20"},
      {composite_glyph({0x43, 2, 0, 0, -0x4000, 0x2000}), "-200,0 -250,0 -200,25 -200,0"},
      {composite_glyph({0x83, 1, 5, 0, 0, 0x4000, -0x4000, 0}), "5,0 5,100 -95,0 5,0"},
      {composite_glyph({0x23, 1, 0, 0, 1, 1, 1, 2}),
       "0,0 100,0 0,100 0,0 100,-100 200,-100 100,0 100,-100"},
      {composite_glyph({0x23, 1, 0, 0, 0x103, 1, 300, 0, 7}) + push({4, 640}) + ops({0x38}),
       "0,0 100,0 0,100 0,0 300,0 410,0 300,100 300,0"},
      {composite_glyph({0x23, 1, 0, 0, 1, 1, 3, 0}), "invalidfont"},  // no such point
      {composite_glyph({3, 3, 0, 0}), "invalidfont"},                 // itself
      {composite_glyph({3, 4, 0, 0}), "invalidfont"},
      {composite_glyph({0x23, 1, 0, 0}), "invalidfont"},
      {numbers(2, {-2, 0, 0, 0, 0, 3, 1, 0, 0}), "invalidfont"},
      {simple_glyph(std::vector(21, std::pair(1, 1))), "invalidfont"},
      {simple_glyph({{0, 0}, {3000, 0}, {0, 100}}), "0,0 2002,0 0,100 0,0"}};  // the font's box
  for (const auto& [glyph, points] : kCases) {
    // Glyph 2 is the triangle at half size, 0x2000 being 0.5, moved by 200; the move itself is not
    // halved. Glyph 3 is the case, and there is no glyph 4.
    define({{"", simple_glyph(kTriangle), composite_glyph({0x0B, 1, 200, 0, 0x2000}), glyph}});
    EXPECT_EQ(draw(3), points);
  }
}

TEST_F(TrueTypeTest, a_component_lends_its_advance) {
  SfntBuilder font = {{"", simple_glyph(kTriangle), composite_glyph({0x203, 1, 0, 0}),
                       composite_glyph({3, 1, 0, 0})}};
  font.tables["hhea"] = numbers(4, {0x10000}) + std::string(30, 0) + numbers(2, {3});
  // Three full entries give advances of 0, 100 and 700; glyph 3 has only a bearing and repeats the
  // last advance. Glyph 2 takes the 100 of its component instead of its own 700, while glyph 3
  // uses the same component without that flag and keeps 700.
  font.tables["hmtx"] = numbers(2, {0, 0, 100, 0, 700, 0, 0});
  define(font, "/GlyphDirectory 1 dict");  // which a font with glyphs of its own doesn't ask
  EXPECT_EQ(
      outcome("/T 1000 selectfont 0 0 moveto <02> show currentpoint pop <03> stringwidth pop"),
      "100.0 700.0");
}

TEST_F(TrueTypeTest, glyphs_in_any_order) {
  const std::string triangle = simple_glyph(kTriangle),
                    other = simple_glyph({{0, 0}, {7, 0}, {0, 7}});
  const int64_t second = size_of(triangle);
  // Glyph 1 begins at the second outline and ends, by the next offset, at 0, before its start. Its
  // length can't come from the difference, yet it must be drawn.
  define({{"", triangle, other}, {{"loca", numbers(4, {second, second, 0, second})}}});
  EXPECT_EQ(draw(1), "0,0 7,0 0,7 0,0");
  EXPECT_EQ(draw(2), "0,0 100,0 0,100 0,0");
}

TEST_F(TrueTypeTest, glyphs_from_a_directory) {
  const SfntBuilder font = {{"", "", "", ""},
                            {{"gdir", "x"}, {"loca", ""}, {"pad ", std::string(40, 0)}}};
  ASSERT_TRUE(define_bytes("triangle", simple_glyph(kTriangle)));
  ASSERT_TRUE(define_bytes("measured", numbers(2, {1, 2, 700, 0}) + simple_glyph(kTriangle)));
  define(font, "/GlyphDirectory << 0 () 1 triangle >>");
  EXPECT_EQ(draw(1), "0,0 100,0 0,100 0,0");
  EXPECT_EQ(draw(2), "");
  // A glyph that comes later is not hidden by what was shown in its place.
  EXPECT_EQ(
      outcome("/glyphs { cachestatus pop pop 5 1 roll pop pop pop pop } def /T 20 selectfont "
              "<02> show glyphs currentfont /GlyphDirectory get 2 triangle put <02> show glyphs"),
      "1 2");
  SfntBuilder bare = font;
  bare.tables["hmtx"] = "";
  define(bare, "/GlyphDirectory [measured null] /MetricsCount 4");
  // Entry 1 is null, so entry 0 is drawn in its place, with the width of 700 that its string
  // brings. An index beyond the array, such as 2, is an error instead.
  EXPECT_EQ(draw(1), "0,0 100,0 0,100 0,0");
  EXPECT_EQ(outcome("<01> stringwidth"), "700.0 0.0");
  EXPECT_EQ(draw(2), "rangecheck");
  define(font, "/GlyphDirectory [triangle] /MetricsCount 3");
  EXPECT_EQ(draw(0), "invalidfont");
}

TEST_F(TrueTypeTest, metrics_sizes_and_restores) {
  const SfntBuilder font = {{"", simple_glyph(kTriangle)}};
  define(font, "/Metrics << /a [0.05 0.25] >>");
  EXPECT_EQ(draw(1), "50,0 150,0 50,100 50,0");
  EXPECT_EQ(outcome("<0100> stringwidth"), "750.0 0.0");
  EXPECT_EQ(draw(1, "1e-9"), "0,0 0,0 0,0 0,0");
  EXPECT_EQ(draw(1, "[1 1 1 1 0 0]"), "undefinedresult");
  EXPECT_EQ(outcome("/T 1e30 selectfont 0 0 moveto <01> show"), "");
  // The next font lies where this one did.
  for (int side : {100, 200}) {
    outcome("save /before exch def");
    // The instruction sets point 1 to the control value, 101 and then 201. The restore frees the
    // first font, so the second can get the same address; anything still kept by address would
    // bring back 101.
    define({{"", simple_glyph({{0, 0}, {side, 0}, {0, 100}}, push({1, 0}) + ops({0x3E}))},
            {{"cvt ", numbers(2, {side + 1})}}});
    EXPECT_EQ(draw(1), "0,0 " + std::to_string(side + 1) + ",0 0,100 0,0");
    outcome("before restore");
  }
  define({font.glyphs, {{"cmap", numbers(2, {0, 1, 3, 1, 0, 12, 12, 10, 0, 0, 0})}}});
  EXPECT_EQ(draw(1), "0,0 100,0 0,100 0,0");  // nobody asks for its character maps
}

TEST_F(TrueTypeTest, small_text_is_as_bold_whatever_the_font_box_says) {
  std::string first;
  for (std::string box : {"0 0 1 1", "0 0 0 0", "-2000 -2000 2000 2000"}) {
    define({{"", simple_glyph({{30, 30}, {570, 30}, {570, 570}, {30, 570}})}},
           "/FontBBox [" + box + "]");
    ASSERT_EQ(outcome("/T 10 selectfont 10 10 moveto <01> show"), "");
    const bitmap_form& form = *cache_find(current_gstate->text, ps_name(cache_name("a")))->form;
    int pixels = 0;
    // The square spans 0.3 to 5.7 pixels both ways. Pixels that it only touches are set too, which
    // makes 6 by 6.
    for (size_t i = 0; i < form.size; ++i) pixels += std::popcount(form.data[i]);
    EXPECT_EQ(pixels, 36) << box;
  }
}

TEST(GlyphList, names_codes) {
  EXPECT_EQ(glyph_name_for_code(0x20), "space");
  EXPECT_EQ(glyph_name_for_code(0xFB4B), "afii57700");
  EXPECT_EQ(glyph_name_for_code(0x1F), "");
  for (uint32_t code : {0x2126, 0x3A9}) EXPECT_EQ(glyph_name_for_code(code), "Omega");
}

TEST_F(TrueTypeTest, the_filter_names_font_and_glyphs_and_runs_none_of_it) {
  const std::string family = "My Font", style = "Bold Italic",
                    notice = "\r\n) /hit true def (\\\f\n";
  SfntBuilder font = {std::vector<std::string>(7, simple_glyph(kTriangle))};
  font.tables["name"] =
      numbers(2, {0, 3, 42, 1, 0, 0, 1, 7, 0, 1, 0, 0, 2, 11, 7, 1, 0, 0, 0, size_of(notice), 18}) +
      family + style + notice;
  font.tables["cmap"] = numbers(2, {0, 1, 3, 1, 0, 12, 6, 0, 0, 158, 3, 1, 1, 2});
  // Numbers from 258 on pick the strings at the end, so 261 is uni017E. Glyph 5 repeats the name
  // of glyph 3, which stays with 3, and glyph 6 is beyond the count and becomes /a6. With .notdef
  // and two names from the character map this makes 8.
  font.tables["post"] = numbers(4, {0x20000}) + std::string(28, 0) +
                        numbers(2, {6, 0, 261, 258, 259, 260, 259}) +
                        "\3def\16 /hit true def\3end\7uni017E";
  ASSERT_EQ(convert(font.file(), "/DecodeTrueType"), "");
  // /hit would be defined if the notice or the name of glyph 3 were run as a program; the false at
  // the end shows that they stay data.
  EXPECT_EQ(
      outcome("/MyFont-BoldItalic findfont dup /FontInfo get /Notice get exch /CharStrings get "
              "[/zcaron /Ydieresis /uni017E /def ( /hit true def) /end /a6] {1 index exch get "
              "exch} forall "
              "length /hit where"),
      "() /hit true def (\\\f) 1 1 1 2 3 4 6 8 false");
  ASSERT_EQ(convert(font.file(),
                    "<< /FontName (a\\nb) cvn /Encoding /WinAnsiEncoding >> /DecodeTrueType"),
            "");
  EXPECT_EQ(outcome("(a\\nb) findfont /Encoding get 128 get"), "/Euro");
  SfntBuilder local = font;  // named in no language but its own
  local.tables["name"] = numbers(
      2, {0, 2, 30, 3, 1, 0x411, 1, 2, 0, 3, 1, 0x411, 6, 8, 2, 0x4E38, 'M', 'a', 'r', 'u'});
  ASSERT_EQ(convert(local.file(), "/DecodeTrueType"), "");
  EXPECT_EQ(outcome("/Maru findfont /FontName get"), "/Maru");
  EXPECT_EQ(convert(font.file(), "<< /FontName 5 >> /DecodeTrueType"), "typecheck");
  EXPECT_EQ(convert(font.file().substr(0, 300), "/DecodeTrueType"), "invalidfont");
  // Of several character maps those count that can be read.
  font.tables["cmap"] = numbers(2, {0, 2, 3, 10, 0, 20, 3, 1, 0, 22, 12, 6, 0, 0, 158, 1, 3});
  ASSERT_EQ(convert(font.file(), "/DecodeTrueType"), "");
  EXPECT_EQ(outcome("/MyFont-BoldItalic findfont /CharStrings get /zcaron get"), "3");
  font.tables["cmap"] = numbers(2, {0, 1, 3, 10, 0, 12, 12, 0, 0, 0});
  EXPECT_EQ(convert(font.file(), "/DecodeTrueType"), "invalidfont");
  font.tables["cmap"] = font.tables["name"] = "";
  EXPECT_EQ(convert(font.file(), "/DecodeTrueType"), "invalidfont");
}

TEST_F(TrueTypeTest, what_is_typed_is_printed) {
  const std::string pictures = numbers(2, {0, 1, 3, 0, 0, 12, 6, 0, 0, 0xF041, 1, 2});
  // The first segment covers only 0x201C, and its delta of 2 - 0x201C makes that code glyph 2. The
  // test types 0x93, where the Windows encoding has this quote, so the code must be translated
  // before the search.
  const std::string quote =  // with search numbers that are wrong
      numbers(2, {0, 1, 3, 1, 0, 12}) + numbers(2, {4, 32, 0, 4, 9, 9, 9}) +
      numbers(2, {0x201C, -1, 0, 0x201C, -1, 2 - 0x201C, 1, 0, 0});
  const std::string unnamed = numbers(4, {0x30000}) + std::string(28, 0);
  // Its first glyph has the name A, which no code leads to.
  const std::string named =
      numbers(4, {0x20000}) + std::string(28, 0) + numbers(2, {3, 0, 36, 258}) + "\6flower";
  for (const auto& [map, post, code, glyph] : {std::tuple(pictures, unnamed, 65, "2"),
                                               {pictures, named, 65, "2"},
                                               {pictures, unnamed, 66, "0"},
                                               {quote, unnamed, 0x93, "2"},
                                               {quote, unnamed, 3, "0"}}) {
    SfntBuilder font = {std::vector<std::string>(3, simple_glyph(kTriangle))};
    font.tables["cmap"] = map;
    font.tables["post"] = post;
    ASSERT_EQ(convert(font.file(), "<< /FontName /Typed >> /DecodeTrueType"), "");
    EXPECT_EQ(outcome("/Typed findfont dup /CharStrings get exch /Encoding get " +
                      std::to_string(code) + " get get"),
              glyph)
        << code;
  }
}

}  // namespace
}  // namespace rip
