// Glyph programs: what sound ones draw, and what broken ones must not do.
#include <random>

#include "core/fonts/encodings.h"
#include "core/fonts/type1/glyph_hints.h"
#include "core/fonts/type1/type1_charstring.h"
#include "core/interp/dict.h"
#include "core/interp/names.h"
#include "core/interp/vm.h"
#include "tests/devices/fixture.h"

namespace rip {
namespace {

// A command of one byte is 100000 plus that byte; one behind the escape byte 12 is 101200 plus its
// second byte. Numbers in a program must therefore stay below 100000.
enum : int {  // commands, beyond the numbers
  kHstem = 100001,
  kVstem = 100003,
  kRlineto = 100005,
  kHlineto = 100006,
  kVlineto = 100007,
  kClosepath = 100009,
  kCallsubr = 100010,
  kReturn = 100011,
  kHsbw = 100013,
  kEndchar = 100014,
  kRmoveto = 100021,
  kHmoveto = 100022,
  kHstem3 = 101202,
  kSeac = 101206,
  kDiv = 101212,
  kCallother = 101216,
  kPop = 101217,
  kSetcurrentpoint = 101233,
};

using Program = std::vector<int>;

std::string bytes(const Program& program) {
  std::string text;
  for (int item : program) {
    if (item >= 101200) {
      text += {12, static_cast<char>(item - 101200)};
    } else if (item >= 100000) {
      text += static_cast<char>(item - 100000);
    } else {
      // Numbers take the long form whatever their size, 255 and then four bytes with the highest
      // first: 500 is 255 0 0 1 244.
      text += static_cast<char>(255);
      for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(item >> shift);
    }
  }
  return text;
}

class CharstringsTest : public DevicesTest {
 protected:
  CharstringsTest() {
    EXPECT_TRUE(encodings_init());
    // With -1 programs are read as plain bytes, without encryption, which is how bytes() writes
    // them.
    font_.lenIV = -1;
    // One pixel is 20 units, and y runs the other way on the device.
    font_.font_to_device = make_matrix(0.05, 0, 0, -0.05, 0, 0);
    run_and_keep("8 dict dup begin /Private 8 dict def /CharStrings 8 dict def end");
    font_.font = font_.glyph_font = operand(0);
    font_.char_strings = *dict_lookup(font_.font, sys::CharStrings);
  }

  ps_object private_dict() { return *dict_lookup(font_.font, sys::Private); }

  void set_subroutines(const std::vector<Program>& programs) {
    ps_object array;
    ASSERT_TRUE(make_array(programs.size(), array));
    for (size_t i = 0; i < programs.size(); ++i) {
      std::string text = bytes(programs[i]);
      ASSERT_TRUE(make_string(text.data(), text.size(), array.array[i]));
    }
    ASSERT_TRUE(dict_insert_name(private_dict(), sys::Subrs, array));
  }

  // The outline as text, or "broken".
  std::string draw(const Program& program, bool hinted = false) {
    GlyphOutline outline;
    GlyphHints hints(font_);
    std::string text = bytes(program);
    std::span<const uint8_t> data(reinterpret_cast<const uint8_t*>(text.data()), text.size());
    if (!type1_charstring_run(data, font_, hinted ? &hints : nullptr, outline)) return "broken";
    text = std::to_string(outline.width_x) + ":";
    for (const glyph_point& p : outline.points) {
      text += p.type == seg_closepath ? " z"
                                      : (p.type == seg_moveto   ? " m"
                                         : p.type == seg_lineto ? " l"
                                                                : " c") +
                                            std::to_string(p.x) + "," + std::to_string(p.y);
    }
    return text;
  }

  gstate_text font_;
};

TEST_F(CharstringsTest, programs) {
  // The second calls itself once and is merely cut off. The fourth does so twice, which doubles
  // the calls at each level, and counts as broken. The third leaves its 5 for the caller.
  set_subroutines({{0, 100, kRlineto, kReturn},
                   {1, kCallsubr, kReturn},
                   {5, kReturn},
                   {3, kCallsubr, 3, kCallsubr}});
  // Two moves in a row count as one, 1 + 2 = 3. Division drops the fraction, so 7 / 2 is 3 and -7
  // / 2 is -3, and a quotient too large for an int is held at the limit.
  struct {
    Program program;
    const char* outline;
  } cases[] = {
      {{10, 500, kHsbw, 5, 6, kRmoveto, 7, kHlineto, kClosepath, kEndchar}, "500: m15,6 l22,6 z"},
      {{0, 500, kHsbw, 1, 1, kRmoveto, 2, 2, kRmoveto, 3, kVlineto}, "500: m3,3 l3,6"},
      {{0, 500, kHsbw, 0, kCallsubr, kEndchar}, "500: l0,100"},
      {{0, 500, kHsbw, 2, kCallsubr, kHlineto, kEndchar}, "500: l5,0"},
      {{0, 7, 2, kDiv, kHsbw, -7, 2, kDiv, kHlineto}, "3: l-3,0"},
      {{0, INT32_MIN, -1, kDiv, kHsbw}, "2147483647:"},
      {{0, 1, 0, kDiv, kHsbw}, "broken"},
      {{1, kDiv}, "broken"},
      {{3, kCallsubr}, "broken"},  // it calls itself twice
      {{4, kCallsubr}, "broken"},
      {{-1, kCallsubr}, "broken"},
      {{kCallsubr}, "broken"},
      {{1, -1, 3, kCallother}, "broken"},
      {{1, 9, 3, kCallother}, "broken"},
      {{0, 0, 0, 65, 300, kSeac}, "broken"},
      {{0, 500, kHsbw, 0, 1, 2, 65, 193, kSeac}, "500:"},  // what the font lacks is left out
      {Program(25, 1), "broken"},
      {{0, 100, kHsbw, kRlineto}, "100: l0,0"},                   // missing operands are 0
      {{0, 500, kHsbw, 1, kCallsubr, 9, kHlineto}, "500: l9,0"},  // endless calls are cut off
  };
  for (auto& test : cases) EXPECT_EQ(draw(test.program), test.outline);
}

// Two curves that are nearly a line, as a serif's foot: seven points, then the end comes back.
TEST_F(CharstringsTest, flex) {
  Program program = {0, 500, kHsbw, 0, 0, kRmoveto, 0, 1, kCallother};
  // The first move goes to the reference point 50,1, which is not drawn. The second, by -40 and 1,
  // gives the first curve point 10,2. The moves by 20 are level, so the end is at 100,3.
  for (int x : {50, -40, 20, 20, 10, 20, 20}) {
    program.insert(program.end(), {x, x == 20 ? 0 : 1, kRmoveto, 0, 2, kCallother});
  }
  Program too_many = program;
  too_many.insert(too_many.end(), {1, 1, kRmoveto});
  EXPECT_EQ(draw(too_many), "broken");
  // 50 is the height of the flex and 100 3 its end point, which comes back through the two pops.
  // That the next line ends at 105 shows that the current point was kept.
  program.insert(program.end(), {50, 100, 3, 3, 0, kCallother, kPop, kPop, kSetcurrentpoint, 5,
                                 kHlineto, kEndchar});
  EXPECT_EQ(draw(program), "500: m0,0 c10,2 c30,2 c50,2 c60,3 c80,3 c100,3 l105,3");
}

// At 20 pixels an em a stem of 1.6 pixels becomes 2 whole ones.
TEST_F(CharstringsTest, stemsFallOnPixels) {
  // The stem from 33 to 65 covers 1.65 to 3.25 pixels; its edges go to 20 and 60, which are pixels
  // 1 and 3.
  EXPECT_EQ(draw({0, 500, kHsbw, 33, 32, kVstem, 0, 0, kRmoveto, 33, kHlineto, 32, kHlineto}, true),
            "500: m0,0 l20,0 l60,0");
  Program many = {0, 500, kHsbw};
  // A great many stems, or the overlapping ones below, must not make a glyph broken.
  for (int i = 0; i < 200; ++i) many.insert(many.end(), {i * 10, 5, kHstem});
  EXPECT_EQ(draw(many, true), "500:");
  EXPECT_EQ(draw({5, 9, 2, 7, 1, 1, kHstem3}, true), "0:");
}

// Three equal gaps stay equal. Where a font has the hint for stems that lie in one another, each
// stays in its place.
TEST_F(CharstringsTest, threeStemsKeepTheirPlaces) {
  auto heights = [&](Program stems, const std::vector<int>& at) {
    stems.insert(stems.end(), {kHstem3, 0, 0, kRmoveto});
    int y = 0;
    // The heights are absolute but vlineto is relative: 30 and 170 become steps of 30 and 140.
    for (int next : at) stems.insert(stems.end(), {next - std::exchange(y, next), kVlineto});
    return draw(stems, true);
  };
  // Stems of 30 units become 40, two pixels, and each begins 160 above the one before, so both
  // gaps are 120.
  EXPECT_EQ(heights({0, 30, 170, 30, 340, 30}, {30, 170, 200, 340, 370}),
            "0: m0,0 l0,40 l0,160 l0,200 l0,320 l0,360");
  // 540 lies halfway between the edges 270 and 810, and its 530 halfway between their new places
  // 260 and 800.
  EXPECT_EQ(heights({270, 540, 0, 810, 0, 540}, {270, 540, 810}), "0: m0,0 l0,260 l0,530 l0,800");
}

// Whatever the bytes are, the answer is an outline or "broken".
TEST_F(CharstringsTest, nonsense) {
  // The fixed seed gives the same programs in every run, so a failure can be repeated.
  std::mt19937 random(7);
  auto pick = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
  auto nonsense = [&] {
    // kEndchar is left out, as it would end programs early.
    constexpr int kCommands[] = {kHstem,     kVstem,           kRlineto, kHlineto, kVlineto,
                                 kClosepath, kCallsubr,        kReturn,  kHsbw,    kRmoveto,
                                 kHmoveto,   kHstem3,          kSeac,    kDiv,     kCallother,
                                 kPop,       kSetcurrentpoint, 100008,   100030,   100031,
                                 101201,     101200,           101229,   100015,   100017};
    Program program;
    for (int i = pick(60); i >= 0; --i) {
      // Half the items are commands. Four in ten are numbers from -2 to 9, near the bounds of the
      // four subroutines. The rest stay within 99999 either way, so that bytes() takes none for a
      // command.
      int kind = pick(10);
      program.push_back(kind < 5   ? kCommands[pick(std::size(kCommands))]
                        : kind < 9 ? pick(12) - 2
                                   : static_cast<int32_t>(random()) % 100000);
    }
    return program;
  };
  for (int i = 0; i < 3000; ++i) {
    if (i % 50 == 0) {
      set_subroutines({nonsense(), nonsense(), nonsense(), nonsense()});
      std::string text = bytes(nonsense());
      ps_object glyph;
      ASSERT_TRUE(make_string(text.data(), text.size(), glyph));
      ASSERT_TRUE(dict_insert_name(font_.char_strings, sys_name(sys::dotnotdef), glyph));
    }
    // With 4 the bytes are read as encrypted, with four to skip in front. This goes by threes and
    // hinting by twos, so both kinds are run with and without hints.
    font_.lenIV = static_cast<int16_t>(i % 3 == 0 ? 4 : -1);
    // The text is dropped: what counts is that the call returns.
    draw(nonsense(), i % 2);
    pop_operands(operand_count());
  }
}

}  // namespace
}  // namespace rip
