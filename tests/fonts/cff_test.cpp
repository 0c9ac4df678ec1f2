// CFF fonts made for the purpose: Type 2 programs, and what the filter makes of odd files.
#include "tests/fonts/fixture.h"
#include "tests/fonts/font_builders.h"

namespace rip {
namespace {

const std::string kStroke = type2_program("0 hmoveto 100 hlineto endchar");

class CffTest : public FontsTest {
 protected:
  // Gives "" when the font that the filter makes runs through, otherwise the name of the error. A
  // font without names of its own is then found as /F.
  std::string load(const CffBuilder& font, const std::string& parameters = "") {
    return convert(font.file(), parameters + " /DecodeType1C");
  }
  // The program is the glyph `space`, and A and grave are strokes.
  std::string draw(const std::string& program, const std::string& size = "1000") {
    // The default width is 300 and the nominal one 400: a program without a width is 300 wide, one
    // that starts with -50 is 400 - 50 = 350. The charset names the glyphs after .notdef.
    CffBuilder font = {.own = cff_entry({300}, 20) + cff_entry({400}, 21),
                       .charset = numbers(1, {0}) + numbers(2, {1, 34, 124})};
    font.glyphs = {kStroke, type2_program(program), kStroke,
                   type2_program("7 0 5 rmoveto 9 hlineto endchar")};
    // With so few subroutines 107 is added to the number called, so -107 is the first. The second
    // calls itself without end, and the third calls the fourth twice.
    font.subroutines = {type2_program("10 hlineto return"), type2_program("-106 callsubr"),
                        type2_program("-104 callsubr -104 callsubr return")};
    // Six levels of ten calls, entered twice, make two million calls of the last. They nest 8
    // deep, within the 10 that Type 2 allows, so a limit on depth does not stop them.
    for (int i = 3; i < 10; ++i) {  // each calls the next ten times
      font.subroutines.push_back("");
      for (int times = 0; times < 10 && i < 9; ++times) {
        font.subroutines.back() += type2_program(std::to_string(i + 1 - 107) + " callsubr");
      }
      font.subroutines.back() += type2_program("return");
    }
    font.global_subroutines = {type2_program("20 hlineto endchar")};
    EXPECT_EQ(load(font), "");
    // definefont makes a font read-only, so the weights go into a copy. With them, 100 20 1 blend
    // is 100 + 0.75 * 20 = 115.
    outcome(
        "/F findfont dup length dict copy dup /WeightVector [0.25 0.75] put /F exch definefont " +
        size + " scalefont setfont");
    std::string points = outline("( ) false charpath");
    return points == "invalidfont" ? points
                                   : outcome("( ) stringwidth pop round cvi") + ": " + points;
  }
  std::string value(const std::string& program) {
    // The result becomes the length of a line: "300: 0,0 570,0" loses its first 9 characters and
    // all from the last comma on, which leaves 570. Other text, such as an error, is given whole.
    std::string text = draw("0 hmoveto " + program + " hlineto endchar");
    return text.starts_with("300: 0,0 ") ? text.substr(9, text.rfind(',') - 9) : text;
  }
};

TEST_F(CffTest, programs_draw) {
  outcome("<< /HintedFonts false >> setsystemparams");
  // Points are rounded to whole units, so 6 - 2.5 is drawn as 4. The 3 4 before hintmask are a
  // vertical stem, the second of two that share one mask byte. Operands on endchar build an
  // accented glyph: A, then grave moved by 30 40. In flex1 the moves add up to 1 across and 10 up,
  // so the last operand is a rise to 19 and x returns to 0.
  const std::pair<const char*, const char*> kCases[] = {
      {"endchar", "300: "},
      {"-50 endchar", "350: "},
      {"-50 1 2 hstem endchar", "350: "},
      {"5 1 2 rmoveto 3 4 rmoveto -12 -2.5 rlineto endchar", "405: 4,6 -8,4"},
      {"1 2 hstem 3 4 hintmask #c0 0 hmoveto 5 hlineto hintmask #40 6 hlineto endchar",
       "300: 0,0 5,0 11,0"},
      {"0 hmoveto -107 callsubr -107 callgsubr", "300: 0,0 10,0 30,0"},
      {"0 hmoveto 9 hlineto hlineto #08 #1b endchar", "300: 0,0 9,0"},
      {"20 30 40 65 193 endchar", "420: 0,0 100,0 30,45 39,45"},
      {"0 hmoveto 1 2 3 4 5 6 7 hflex endchar", "300: 0,0 1,0 3,3 7,3 12,3 18,0 25,0"},
      {"0 hmoveto 1 1 2 2 3 4 5 -1 6 hflex1 endchar", "300: 0,0 1,1 3,3 6,3 10,3 15,2 21,0"},
      {"0 hmoveto 1 2 1 2 1 2 -1 2 -1 2 9 flex1 endchar", "300: 0,0 1,2 2,4 3,6 2,8 1,10 0,19"}};
  for (auto [program, drawn] : kCases) EXPECT_EQ(draw(program), drawn) << program;
}

TEST_F(CffTest, hints_follow_their_masks_and_flatten_flex) {
  const std::string stem = "13 100 hstem hintmask ", line = " 0 13 rmoveto 100 hlineto endchar";
  // At size 10 a unit is 0.01. The stem's edge at 13 goes to 0 while its mask bit is set and stays
  // at 0.13 otherwise.
  EXPECT_EQ(draw(stem + "#80" + line, "10"), "3: 0,0 1,0");
  EXPECT_EQ(draw(stem + "#00" + line, "10"), "3: 0,0.13 1,0.13");
  // The flex is 30 units deep, 0.3 at this size, and comes out as one straight line.
  EXPECT_EQ(draw("0 hmoveto 100 100 30 100 100 100 100 hflex endchar", "10"), "3: 0,0 6,0");
}

TEST_F(CffTest, programs_compute) {
  // The 570 needs a random generator that starts the same each time. The load puts the weights at
  // 4 and 5, so 5 get is 0.75. The store makes the second weight 2, so that blend is 100 + 2 * 20
  // = 140.
  const std::pair<const char*, const char*> kCases[] = {
      {"-10 4 div 2 mul", "-5"},
      {"random 1024 mul", "570"},
      {"81 sqrt neg abs dup add", "18"},
      {"1 2 3 3 1 roll drop drop", "3"},
      {"1 2 3 3 -30001 roll drop drop", "2"},
      {"7 8 1 index exch drop add", "14"},
      {"9 31 put 31 get 1 1 eq 1 and add", "10"},
      {"5 6 2 1 ifelse", "6"},
      {"100 20 1 blend", "115"},
      {"0 4 2 load 5 get 100 mul", "75"},
      {"2 0 put 0 1 0 1 store 100 20 1 blend", "140"},
      {"1 0 div", "invalidfont"},
      {"1 32 put 1", "invalidfont"},
      {"1 5 index", "invalidfont"},
      {"1 0 1 load 1", "invalidfont"},
      {"1 2 blend", "invalidfont"}};
  for (auto [program, result] : kCases) EXPECT_EQ(value(program), result) << program;
}

TEST_F(CffTest, broken_programs_end_in_invalidfont_alone) {
  // One more than Type 2 allows, which is 48 operands and 96 stems.
  std::string many, stems;
  for (int i = 0; i < 49; ++i) many += "1 ";
  for (int i = 0; i < 97; ++i) stems += "1 1 hstem ";
  // In 0 0 32 32 endchar the glyph is built from space, which is the glyph itself. The call of
  // -105 would end, but only after two million calls.
  const std::string kPrograms[] = {"0 hmoveto",
                                   "1 2 vstem 1 2 hstem endchar",
                                   "0 hmoveto 1 2 3 rlineto endchar",
                                   "99 callsubr",
                                   "-106 callsubr",
                                   "-105 callsubr endchar",
                                   "0 0 65 300 endchar",
                                   "0 0 32 32 endchar",
                                   "1 2 hstem hintmask",
                                   "#0c #26 endchar",
                                   stems + "endchar",
                                   many + "endchar"};
  for (const std::string& program : kPrograms) EXPECT_EQ(draw(program), "invalidfont") << program;
  // A failure puts the operand back and leaves what lies below it alone.
  EXPECT_EQ(outcome("/kept { ( ) stringwidth } stopped"), "/kept ( ) true");
}

TEST_F(CffTest, nothing_of_a_font_is_run) {
  const std::string code = " /hit true def ";
  // The code would define /hit if it ever ran, and the parentheses, line end and backslash are
  // there to break out of a string or name. The font's own strings count from 391: that is the
  // notice, 395 the full name, and 392 to 394 name the glyphs.
  CffBuilder font = {
      .names = {"a\n" + code},
      .strings = {")" + code + "(\\", "-|", "x" + code, "def", std::string(5000, 'n')},
      .top = cff_entry({391}, 1) + cff_entry({395}, 2),
      .charset = numbers(1, {1}) + numbers(2, {392}) + numbers(1, {2}),
      .encoding = numbers(1, {0x80, 2, 65, 66, 1, 67}) + numbers(2, {394})};
  font.glyphs = {kStroke, kStroke, code, kStroke};
  ASSERT_EQ(load(font), "");
  EXPECT_EQ(outcome("(a\\n" + code +
                    ") findfont dup 1000 scalefont setfont begin FontInfo /Notice get "
                    "FontInfo /FullName get length CharStrings length Encoding 65 3 getinterval "
                    "end /hit where"),
            "()" + code + "(\\) 5000 4 [/-| /x" + code + " /def] false");
  EXPECT_EQ(outline("(AC) false charpath"), "0,0 100,0 0,0 100,0");
}

TEST_F(CffTest, fonts_are_chosen_by_name) {
  const CffBuilder two = {.names = {"One", "T#20wo"}};
  // With two fonts in the file one must be named, and #20 is a space only under /PDF true. Of
  // several names the first that is found counts and replaces the array in the dictionary.
  EXPECT_EQ(load(two), "undefined");
  EXPECT_EQ(load(two, "<< /FontName (T wo) >>"), "undefined");
  // The roll moves the result of stopped below the three operands that a failing filter leaves, so
  // that these can be popped.
  EXPECT_EQ(outcome("<< /FontName /One >> true setglobal 9 string exch { /DecodeType1C filter } "
                    "stopped false setglobal 4 1 roll pop pop pop"),
            "true");
  EXPECT_EQ(load(two, "/wanted << /FontName [/None (T wo) /One] /PDF true >> def wanted"), "");
  EXPECT_EQ(outcome("wanted /FontName get dup findfont /FontType get"), "/T wo 2");
  // StartData must take just as many bytes as its number says, or (behind) would not be left to
  // run.
  ASSERT_TRUE(define_bytes("set", "/FontSetInit /ProcSet findresource begin /Both " +
                                      std::to_string(two.file().size()) + " StartData " +
                                      two.file() + " (behind)"));
  EXPECT_EQ(outcome("countdictstack set 0 () /SubFileDecode filter cvx exec exch countdictstack eq "
                    "/Both /FontSet findresource dup length exch /One get /One findfont eq"),
            "(behind) true 2 true");
}

TEST_F(CffTest, broken_files_are_refused) {
  const std::vector<std::string> three(3, kStroke);
  // Reals are packed in half bytes: 1b 50 is 1E50, too large, and 1b alone is 1E without its
  // exponent. The charset names three glyphs after .notdef where there are two, code 65 is given
  // twice, and the range of fd_select ends at 4 with 3 glyphs.
  const std::pair<CffBuilder, const char*> kCases[] = {
      {{.top = cff_entry({0}, 1220)}, "invalidfont"},  // its own base
      {{.top = cff_entry({1}, 1220)}, "invalidfont"},
      {{.top = cff_entry({1, 2, 3}, 5)}, "invalidfont"},
      {{.top = cff_entry({1}, 1224)}, "undefinedresult"},
      {{.top = cff_entry({500}, 2)}, "rangecheck"},
      {{.top = cff_entry({1 << 20}, 17)}, "rangecheck"},
      {{.top = cff_entry({}, 2)}, "stackunderflow"},
      {{.top = std::string(49, '\x8b')}, "stackoverflow"},
      {{.top = numbers(1, {30, 0x1b, 0x50, 0xff, 13})}, "ioerror"},
      {{.top = numbers(1, {30, 0x1b, 0xff, 13})}, "syntaxerror"},
      {{.glyphs = {}}, "invalidfont"},
      {{.glyphs = three, .charset = numbers(1, {2}) + numbers(2, {1, 2})}, "invalidfont"},
      {{.glyphs = three, .encoding = numbers(1, {0, 2, 65, 65})}, "invalidfont"},
      {{.glyphs = three, .fd_select = numbers(1, {3, 0, 1, 0, 0, 0, 0, 4}), .font_dicts = {""}},
       "invalidfont"}};
  int number = 0;
  for (const auto& [font, error] : kCases) EXPECT_EQ(load(font), error) << number++;
  EXPECT_EQ(load({.own = cff_entry({}, 6)}), "");  // sound: without alignment zones
  const std::string whole = CffBuilder().file();
  for (size_t size = 0; size < whole.size(); ++size) {
    EXPECT_NE(convert(whole.substr(0, size), "/DecodeType1C"), "") << size;
  }
}

TEST_F(CffTest, cid_keyed_fonts) {
  auto matrix = [](const std::string& scale) {
    return scale + "\x8b\x8b" + scale + "\x8b\x8b" + cff_entry({}, 1207);
  };
  // Numbers in the form of the file: 8d is 141 - 139 = 2, the half bytes a001 are .001, and 1c2 is
  // 1E-2.
  const std::string two = "\x8d", thousandth = numbers(1, {30, 0xa0, 0x01, 0xff}),
                    hundredth = numbers(1, {30, 0x1c, 0x2f});
  CffBuilder font = {
      .glyphs = {kStroke, type2_program("0 hmoveto -107 callsubr -107 callgsubr"), kStroke},
      .subroutines = {type2_program("10 hlineto return")},
      .global_subroutines = {type2_program("20 hlineto endchar")},
      .charset = numbers(1, {2}) + numbers(2, {700, 1}),
      .fd_select = numbers(1, {0, 0, 1, 2}),
      .font_dicts = {"", matrix(two), matrix(hundredth)}};
  font.top = matrix(thousandth);
  ASSERT_EQ(load(font), "");
  outcome(
      "<< /HintedFonts false >> setsystemparams /T /Identity-H [/F] composefont 1000 scalefont "
      "setfont");
  EXPECT_EQ(outline("<0000> false charpath"), "0,0 100,0");
  // The factor 2 is multiplied with the .001 of the whole font, so 10 units become 20. The .01 of
  // the next glyph stands alone: 100 * .01 * 1000 = 1000.
  EXPECT_EQ(outline("<02bc> false charpath"), "0,0 20,0 60,0");
  EXPECT_EQ(outline("<02bd> false charpath"), "0,0 1000,0");
  // The font has no CID 5, so glyph 0 is drawn.
  EXPECT_EQ(outline("<0005> false charpath"), "0,0 100,0");
  folder_.write("set", "/FontSetInit /ProcSet findresource begin /S " +
                           std::to_string(font.file().size()) + " StartData " + font.file());
  // The count is the highest CID, 701, plus one.
  EXPECT_EQ(outcome("(set) run /S /FontSet findresource /F get /CIDCount get"), "702");
}

}  // namespace
}  // namespace rip
