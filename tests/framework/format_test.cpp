/*
 * Checks the formatter that fills templates with typed arguments, and the locale that decides how
 * numbers are shown and read. The templates extend the conversions of printf with numbered
 * arguments, alternatives and optional passages. The modes differ in their output: plain ignores
 * the locale, local follows it, and translate adds markers for a later translation. The locale
 * comes from the environment or a stored setting, so the tests change both and put them back.
 */
#include "framework/format.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "framework/control.h"
#include "framework/gui/values.h"
#include "framework/locale.h"
#include "tests/platform/test_folder.h"

namespace rip {
namespace {

template <typename... Arguments>
std::string plain(std::string_view text, const Arguments&... arguments) {
  return FwFormat(FormatMode::plain, text, arguments...);
}

TEST(Format, Conversions) {
  EXPECT_EQ(plain("%d %i %u", -5, 6, 4000000000u), "-5 6 4000000000");
  // Unlike in C, the # flag gives zero its 0x as well.
  EXPECT_EQ(plain("%x %X %o %#x %#o", 255u, 255u, 8u, 0u, 8u), "ff FF 10 0x0 010");
  // The h cuts to 16 bits: 0x1FFFF becomes 0xFFFF, which is -1 when signed, and 70000 - 65536 =
  // 4464.
  EXPECT_EQ(plain("%hd %hx %hu", 0x1FFFF, 0x12345u, 70000u), "-1 2345 4464");
  // A zero with precision 0 still prints as 0, where C prints nothing. The minus flag switches
  // zero padding off.
  EXPECT_EQ(plain("%+05d|%-5d|%5d|% d|%.0d|%.3d|%-05d", 42, 42, 42, 7, 0, -7, 42),
            "+0042|42   |   42| 7|0|-007|42   ");
  EXPECT_EQ(plain("%d", INT32_MIN), "-2147483648");
  // Precision counts bytes: "a" takes one and the euro sign three, so 4 leaves one euro sign.
  EXPECT_EQ(plain("%5.2s|%-5s|%05s|%.4s", "abc", "abc", "ab", "a€€"), "   ab|abc  |000ab|a€");
  // A negative width argument means no padding, where C would align to the left. The exact tie
  // 0.25 is rounded up to 0.3.
  EXPECT_EQ(plain("%*d|%.*f|%*s", 4, 7, 1, 0.25, -3, "x"), "   7|0.3|x");
  EXPECT_EQ(plain("%g %e %08.3f %+.1f", 1e-5, 1e100, -1.5, 2.0),
            "1e-05 1.000000e+100 -001.500 +2.0");
  // The expected text is split in two because "\x7F11" would be read as one longer hex escape.
  EXPECT_EQ(plain("%c%c %d%%", 'a', kEscapedCode + 0x20AC, 50),
            "a\x7F"
            "11g 50%");
  EXPECT_EQ(plain("%s %s.", std::string("one"), std::string_view("two.").substr(0, 3)), "one two.");
  EXPECT_EQ(plain("%[1]s=%[0]d%[1]s", 7, "x"), "x=7x");
  // The index picks the width, counting from 0, and the value is the argument after it: width 3,
  // value 9.
  EXPECT_EQ(plain("%[1]*d", 7, 3, 9), "  9");
}

TEST(Format, AlternativesAndPassages) {
  EXPECT_EQ(plain("%(none%|one%|many%)", 1), "one");
  // A choice beyond the last alternative empties the whole result, including the "a" before it.
  EXPECT_EQ(plain("a%(none%|one%|many%)", 3), "");
  EXPECT_EQ(plain("x%{ (%d files)%}", 0, 5), "x");
  EXPECT_EQ(plain("x%{ (%d files)%}", 1, 5), "x (5 files)");
  // What is left out takes no arguments, and those that select come first.
  const char* nested = "%s%(A%{B%d%}%|C%(D%|E%)%)";
  // The 0 takes the first alternative and the 1 keeps its passage; then "s" and 4 fill the
  // conversions in order. With 1 and 1 the choices fall on C and E.
  EXPECT_EQ(plain(nested, 0, 1, "s", 4), "sAB4");
  EXPECT_EQ(plain(nested, 1, 1, "s"), "sCE");
}

TEST(Format, WrongTemplatesAddNothing) {
  std::string out = "kept";
  const FwTextArg arguments[] = {1, "text", 1.5};
  for (const char* wrong :
       {"%", "a%", "%5", "%[d", "%[-1]d", "%[0d", "%q", "%n", "%p", "%d%d", "%s", "%[0]d%s",
        "%d%[1]s", "%(a", "%{a", "a%)", "%(a%|b%}", "%[9]d", "%d%s%f%d"}) {
    EXPECT_FALSE(format_template(out, FormatMode::plain, wrong, arguments)) << wrong;
  }
  std::string deep;
  // Nesting this deep must be refused without using up the stack.
  for (int i = 0; i < 100000; ++i) deep += "%(";
  EXPECT_FALSE(format_template(out, FormatMode::plain, deep, arguments));
  EXPECT_EQ(out, "kept");
}

TEST(Format, MarksSeveralTextsForTheTranslation) {
  // With two texts each gets a \b after it to show where it ends; a single text below gets none.
  EXPECT_EQ(FwFormat(FormatMode::translate, "%s and %t", "a", "b"), "a\b and b\b");
  // The stray byte from the argument is kept, while the one in the template becomes a question
  // mark.
  EXPECT_EQ(FwFormat(FormatMode::translate, "%s\xFF only", "a\xFF"), "a\xFF? only");
}

TEST(Format, RecordsCutAtWholeCharacters) {
  char buffer[6] = "";
  FwStrRecord record(buffer, sizeof buffer);
  const FwTextArg arguments[] = {"b€€"};
  // The full text takes 1 + 1 + 3 + 3 = 8 bytes. Five fit beside the terminator, which is just
  // enough for the first euro sign.
  EXPECT_EQ(FwStrPrintf(record, FormatMode::plain, "a%s", arguments), 5u);
  EXPECT_STREQ(buffer, "ab€");
  EXPECT_TRUE(record.has_overflow());
}

// FpLocaleInit reads LANG anew, so both choosing and cleaning up must call it after changing the
// variable.
class LocaleTest : public testing::Test {
 protected:
  void choose(const char* language) {
    setenv("LANG", language, 1);
    FpLocaleInit();
  }
  ~LocaleTest() override {
    unsetenv("LANG");
    FpLocaleInit();
  }
};

TEST_F(LocaleTest, OnlyTheScreenFollowsIt) {
  choose("DEU");
  EXPECT_EQ(FwLocaleCode(), "DEU");
  EXPECT_EQ(FwFormat(FormatMode::local, "%.1fMb %d%%", 1234.5, 1234), "1234,5Mb 1234%");
  EXPECT_EQ(plain("%.1f", 1.5), "1.5");
  std::string_view text = "1,5.";
  double value;
  EXPECT_TRUE(FpStrToD(text, value));
  EXPECT_EQ(value, 1.5);
  // The view is moved past the number. FwStrToD below knows no decimal comma and stops after the
  // 1.
  EXPECT_EQ(text, ".");
  text = "1,5";
  EXPECT_TRUE(FwStrToD(text, value));
  EXPECT_EQ(value, 1);
}

// Number pads give a point in every language.
TEST_F(LocaleTest, TypedNumbersMayHaveAPoint) {
  choose("DEU");
  for (const auto& [typed, number] : {std::pair{"97,25", 97.25f}, {"97.25", 97.25f}, {".5 ", .5f}})
    EXPECT_EQ(FxValueConvert(std::string(typed), FxType::real, 2), FxValue(number)) << typed;
  for (const char* typed : {"1.234,5", "1,2.3", "x"})
    EXPECT_FALSE(FxValueConvert(std::string(typed), FxType::real, 2)) << typed;
}

TEST_F(LocaleTest, TheEnvironmentChooses) {
  // A three-letter code counts only in capitals. System names are mapped by language and country,
  // and unknown ones end at ENU.
  for (auto [name, code] : {std::pair{"deu", "ENU"},
                            {"INV", "INV"},
                            {"de_AT.UTF-8", "DEA"},
                            {"pt_AO", "PTG"},
                            {"C", "ENU"},
                            {"", "ENU"},
                            {"JPN", "JPN"}}) {
    choose(name);
    EXPECT_EQ(FwLocaleCode(), code) << name;
  }
}

TEST_F(LocaleTest, TheUsersSettingIsKept) {
  TestFolder folder;
  setenv("XDG_CONFIG_HOME", (folder / "new").c_str(), 1);
  FpControlInit({.caption = "Product"});
  EXPECT_EQ(FpLocaleReadSetting(), "");
  EXPECT_TRUE(FpLocaleWriteSetting("FRA"));
  choose("de_DE");
  // The stored setting wins over a system name such as de_DE, but a three-letter code in LANG wins
  // over the setting. An unknown stored code is passed over.
  EXPECT_EQ(FwLocaleCode(), "FRA");
  choose("ITA");
  EXPECT_EQ(FwLocaleCode(), "ITA");
  EXPECT_TRUE(FpLocaleWriteSetting("XXXX"));
  choose("de_DE");
  EXPECT_EQ(FwLocaleCode(), "DEU");
  // This has to happen in the body, because the fixture's destructor runs FpLocaleInit once more
  // and would look in the temporary folder.
  unsetenv("XDG_CONFIG_HOME");
  FpControlInit({});
}

TEST_F(LocaleTest, OrderAndCase) {
  choose("ENU");
  EXPECT_LT(FwStrCompare("a", "b"), 0);
  EXPECT_EQ(FwStrCompare("é", "é"), 0);
  EXPECT_GT(FwStrCompare("ab", "a"), 0);
  EXPECT_EQ(FpStrChangeCase("Grün \xFF", true), "GRÜN \xFF");
  EXPECT_EQ(FpStrChangeCase("ÉCRAN", false), "écran");
}

TEST(FormatOfPointers, AddressesAreShownAndCountersSet) {
  int32_t count = -1;
  const void* address = reinterpret_cast<void*>(0xBEEF0);
  const FwTextArg arguments[] = {address, &count, address, static_cast<int32_t*>(nullptr)};
  std::string out = "at ";
  ASSERT_TRUE(format_template(out, FormatMode::plain, "%p:%n%18P%n", arguments));
  EXPECT_EQ(out, "at 00000000000BEEF0:  00000000000BEEF0");
  // The 16 digits and the colon make 17; the "at " that was there before is not counted. The null
  // counter at the end is skipped.
  EXPECT_EQ(count, 17);
}

}  // namespace
}  // namespace rip
