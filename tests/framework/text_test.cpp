/*
 * Tests text taken apart into character codes, forwards and backwards, its conversion to and from
 * UTF-16, bounded and growing records, and the reading of numbers. The code page is state that all
 * of them share: tests that don't set it count on UTF-8, so CodePageTest puts that back
 * afterwards, and the last test goes through its pages with UTF-8 at the end.
 */
#include "framework/text.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "framework/code_page.h"
#include "framework/text_record.h"

namespace rip {
namespace {

// FwStrGetTextCharacter takes each character off the front of the view, and the 0 it gives for an
// empty one ends the loop.
std::vector<TextCode> codes(std::string_view text) {
  std::vector<TextCode> result;
  while (TextCode code = FwStrGetTextCharacter(text)) result.push_back(code);
  return result;
}

using Codes = std::vector<TextCode>;

class CodePageTest : public testing::Test {
 protected:
  ~CodePageTest() override { set_code_page("UTF-8"); }
};

TEST(Text, EscapesStandForMissingCharacters) {
  // The three digits are in base 64, highest first: '1' is 2 and 'g' is 44, so 2 * 4096 + 2 * 64 +
  // 44 = 0x20AC. The literals are split because \x would take the digits behind it as its own.
  EXPECT_EQ(text_of_character(kEscapedCode + 0x20AC),
            "\x7F"
            "11g");
  EXPECT_EQ(codes("\x7F"
                  "11gx"),
            (Codes{kEscapedCode + 0x20AC, 'x'}));
  // '0' stands for 1, since '-' is the zero: 4096 + 64 + 1 = 4161.
  EXPECT_EQ(codes("\x7F"
                  "000"),
            (Codes{kEscapedCode + 4161}));
  // No character, not enough digits, a byte outside the alphabet, more than 16 bits.
  EXPECT_EQ(codes("\x7F---x"), (Codes{kInvalidCode + 0x7F, '-', '-', '-', 'x'}));
  EXPECT_EQ(codes("\x7F"
                  "1"),
            (Codes{kInvalidCode + 0x7F, '1'}));
  EXPECT_EQ(codes("\x7F"
                  "1.1"),
            (Codes{kInvalidCode + 0x7F, '1', '.', '1'}));
  // 'z' is 63, the highest digit, so this would be 262143.
  EXPECT_EQ(codes("\x7Fzzz"), (Codes{kInvalidCode + 0x7F, 'z', 'z', 'z'}));
}

TEST(Text, Utf8) {
  const std::string text = "aé€😀";
  // In UTF-8 a code is the character's bytes read as one number; a character of four bytes is
  // given as an escape instead.
  EXPECT_EQ(codes(text), (Codes{'a', 0xC3A9, 0xE282AC, kEscapedCode + 0x1F600}));
  // Bytes that are no shortest form, halves of pairs and cut characters are invalid one by one.
  for (const char* wrong : {"\xC0\x80", "\xE0\x80\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80",
                            "\xE2\x82", "\xFF", "\x80"}) {
    EXPECT_EQ(FwStrCountCharacters(wrong), std::string_view(wrong).size()) << wrong;
    EXPECT_FALSE(FwStrIsValidText(wrong));
  }
  EXPECT_TRUE(FwStrIsValidText(text));
  // The characters take 1, 2, 3 and 4 bytes. A limit of 9 would cut the last one, which leaves 6,
  // and a limit of 2 would cut the second, which leaves 1.
  EXPECT_EQ(FwStrWholeCharacters(text, 9), 6u);
  EXPECT_EQ(FwStrWholeCharacters(text, 2), 1u);
  std::string again;
  for (TextCode code : codes(text)) again += text_of_character(code);
  EXPECT_EQ(again, text);
  std::string_view rest = text;
  EXPECT_EQ(FwStrGetPrevTextCharacter(rest), kEscapedCode + 0x1F600);
  EXPECT_EQ(FwStrGetPrevTextCharacter(rest), 0xE282ACu);
  EXPECT_EQ(rest, "aé");
  rest = "";
  EXPECT_EQ(FwStrGetPrevTextCharacter(rest), 0u);
  EXPECT_EQ(FwStrFindCharacter("a/b/\x7F"
                               "11/",
                               '/'),
            1u);
  EXPECT_EQ(FwStrFindLastCharacter("a/b/c", '/'), 3u);
  EXPECT_EQ(FwStrFindCharacter("a-\x7F---", '-'), 1u);
  // The search goes by whole characters, so a digit of an escape is not found.
  EXPECT_EQ(FwStrFindCharacter("\x7F"
                               "11g",
                               'g'),
            std::string::npos);
}

TEST(Text, WideTextAndBack) {
  const std::u16string wide = u"aé€\x7F";
  // 0x7F starts an escape, so it has to be written as one itself: 0 * 4096 + 1 * 64 + 63 = 127.
  EXPECT_EQ(FwStrWideToText(wide), "aé€\x7F-0z");
  EXPECT_EQ(FwStrTextToWide(FwStrWideToText(wide)), wide);
  // Beyond 16 bits both halves are escapes; the plain form is read as well.
  std::string pair = FwStrWideToText(u"😀");
  EXPECT_EQ(pair.size(), 8u);
  EXPECT_EQ(FwStrTextToWide(pair), u"😀");
  EXPECT_EQ(FwStrTextToWide("😀"), u"😀");
  EXPECT_EQ(FwStrTextToWide("a\xFF"
                            "b"),
            u"a\uFFFDb");
  // With the last argument true, one invalid byte makes the whole result empty instead of giving
  // U+FFFD.
  EXPECT_EQ(FwStrTextToWide("a\xFF"
                            "b",
                            true),
            u"");
}

TEST_F(CodePageTest, OneByte) {
  ASSERT_TRUE(set_code_page("ISO-8859-1"));
  EXPECT_EQ(codes("a\xE9"), (Codes{'a', 0xE9}));
  EXPECT_EQ(FwStrWideToText(u"é€"),
            "\xE9\x7F"
            "11g");
  EXPECT_EQ(FwStrTextToWide("\xE9\x7F"
                            "11g"),
            u"é€");
  ASSERT_TRUE(set_code_page("CP1252"));
  EXPECT_EQ(FwStrWideToText(u"€"), "\x80");
  EXPECT_EQ(FwStrTextToWide("\x81"), u"\uFFFD");  // unused there
  EXPECT_FALSE(set_code_page("no such page"));
  // The two bytes of "é" count as one character here, so the failed call has left UTF-8 in force
  // and not CP1252.
  EXPECT_EQ(FwStrCountCharacters("é"), 1u);
}

TEST_F(CodePageTest, TwoBytes) {
  ASSERT_TRUE(set_code_page("CP932"));
  const std::string text = "a\x83\x5C/\xB1";  // the second character's last byte is a backslash
  EXPECT_EQ(codes(text), (Codes{'a', 0x835C, '/', 0xB1}));
  EXPECT_EQ(FwStrFindCharacter(text, '\\'), std::string::npos);
  EXPECT_EQ(FwStrTextToWide(text), u"aソ/ｱ");
  EXPECT_EQ(FwStrWideToText(u"aソ/ｱ"), text);
  EXPECT_EQ(codes("\x83"), (Codes{kInvalidCode + 0x83}));
  // A space can't be a second byte, so it stays a character of its own behind the invalid first
  // one.
  EXPECT_EQ(codes("\x83 "), (Codes{kInvalidCode + 0x83, ' '}));
  char buffer[4];
  // Three bytes fit beside the final zero, and half of the two-byte character must not be copied.
  EXPECT_EQ(FwStrNCpy(buffer, "ab\x83\x5C", sizeof buffer), 2u);
  EXPECT_STREQ(buffer, "ab");
}

TEST(TextRecord, FillsABufferUpToAWholeCharacter) {
  char buffer[8] = "abc";
  FwStrRecord record(buffer, sizeof buffer);
  EXPECT_EQ(FwStrPutTextString(record, "def€"), 3u);
  EXPECT_STREQ(buffer, "abcdef");
  EXPECT_TRUE(record.has_overflow());
  // One byte is still free, but after an overflow the record takes nothing more, or the text would
  // have a gap.
  EXPECT_EQ(FwStrPutTextString(record, "x"), 0u);
  EXPECT_EQ(FwStrPutTextCharacter(record, 'x'), 0u);
  // Cutting at 7 changes nothing in a text of 6, so the overflow stays; only a real cut clears it.
  EXPECT_EQ(FwStrRecordShorten(record, 7), 6u);
  EXPECT_TRUE(record.has_overflow());
  EXPECT_EQ(FwStrRecordShorten(record, 3), 3u);
  EXPECT_FALSE(record.has_overflow());
  // A raw string is cut at any byte, so 4 of the 5 fill the buffer up to its final zero.
  EXPECT_EQ(FwStrPutRawString(record, "12345"), 4u);
  EXPECT_STREQ(buffer, "abc1234");
  char unended[3] = {'a', 'b', 'c'};
  // A buffer without a final zero loses its last byte to it.
  EXPECT_EQ(FwStrRecord(unended, 3).text(), "ab");

  FwStrRecord growing;
  for (int i = 0; i < 1000; ++i) FwStrPutTextString(growing, "0123456789");
  // An invalid code is written back as the single byte it came from.
  EXPECT_EQ(FwStrPutTextCharacter(growing, kInvalidCode + 0xFF), 1u);
  EXPECT_EQ(growing.text().size(), 10001u);
}

TEST(TextNumbers, Integers) {
  struct {
    const char* text;
    int base;
    bool read;
    int32_t value;
    const char* rest;
  } cases[] = {
      {"  -2147483648x", 10, true, INT32_MIN, "x"},
      {"2147483648", 10, false, INT32_MAX, ""},
      {"-99999999999999999999 ", 10, false, INT32_MIN, " "},
      {"0x1F", 0, true, 31, ""},
      {"0x1F", 16, true, 31, ""},
      {"017", 0, true, 15, ""},
      {"0", 0, true, 0, ""},
      {"-0", 10, true, 0, ""},
      {"\t+7 8", 10, true, 7, " 8"},
      {" x", 10, false, 0, " x"},
      {"1", 1, false, 0, "1"},
      {"zZ", 36, true, 35 * 37, ""},
  };
  for (const auto& c : cases) {
    std::string_view text = c.text;
    // A number out of range still stores the nearest limit and takes its digits off the text.
    // Where there is no number the value is 0 and the text keeps even its leading blanks.
    int32_t value;
    EXPECT_EQ(FwStrToL(text, c.base, value), c.read) << c.text;
    EXPECT_EQ(value, c.value) << c.text;
    EXPECT_EQ(text, c.rest) << c.text;
  }
  std::string_view text = "4294967295 4294967296 -1";
  uint32_t value;
  EXPECT_TRUE(FwStrToUL(text, 10, value));
  EXPECT_EQ(value, UINT32_MAX);
  EXPECT_FALSE(FwStrToUL(text, 10, value));
  EXPECT_TRUE(FwStrToUL(text, 10, value));
  // A minus is accepted and wraps, so -1 becomes the largest value and is no error.
  EXPECT_EQ(value, UINT32_MAX);
  double real;
  text = "  .5e";
  EXPECT_TRUE(FwStrToD(text, real));
  EXPECT_EQ(text, "e");
  EXPECT_FALSE(FwStrToD(text, real));
}

TEST(TextBackwards, GivesWhatForwardsGives) {
  std::minstd_rand random;
  // Bytes such as 0x81 can be a first or a second byte in SHIFT_JIS, and 0x7F may start an escape
  // or not, so going backwards can't tell a boundary from one byte alone.
  constexpr std::string_view kBytes =
      "\x7f\x7f"
      "01g@\x81\x82\x83\x9f\xac\xe2\xf0\xc3\xff";
  for (const char* name : {"SHIFT_JIS", "ISO-8859-1", "UTF-8"}) {
    ASSERT_TRUE(set_code_page(name));
    std::string text(200000, 0);
    for (char& byte : text) byte = kBytes[random() % kBytes.size()];
    std::vector<TextCode> codes;
    for (std::string_view rest = text; !rest.empty();) codes.push_back(FwStrGetTextCharacter(rest));
    // The codes are used up from the end, so the first character on which the two directions
    // differ stops the test.
    for (std::string_view rest = text; !rest.empty(); codes.pop_back()) {
      ASSERT_EQ(FwStrGetPrevTextCharacter(rest), codes.back()) << name << " " << rest.size();
    }
  }
}

}  // namespace
}  // namespace rip
