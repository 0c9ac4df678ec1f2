// Text as the whole program holds it: bytes of the code page, which is UTF-8 nearly everywhere. A
// 16-bit character that the code page lacks is written as an escape: the byte 0x7F and three
// digits of a 64-character alphabet.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace rip {

// One character: its bytes, the first the most significant; or one of the marks below with what
// follows them. 0 is the end of the text.
using TextCode = uint32_t;
constexpr TextCode kEscapedCode = 0x40000000;  // and a Unicode character
constexpr TextCode kInvalidCode = 0x80000000;  // and a byte that begins no character

struct TextCharacter {
  TextCode code = 0;
  size_t length = 0;     // in bytes
  char32_t unicode = 0;  // U+FFFD for what is invalid
};
// The first character of the text.
TextCharacter first_character(std::string_view text);

// Take the first or the last character off the text.
TextCode FwStrGetTextCharacter(std::string_view& text);
TextCode FwStrGetPrevTextCharacter(std::string_view& text);

// The bytes of a character; none for a code that stands for nothing.
std::string text_of_character(TextCode code);
TextCode code_of_unicode(char32_t character);

size_t FwStrCountCharacters(std::string_view text);  // an invalid byte counts as one
bool FwStrIsValidText(std::string_view text);
// The most bytes, `limit` or fewer, that cut no character.
size_t FwStrWholeCharacters(std::string_view text, size_t limit);
// Where the character stands, or npos.
size_t FwStrFindCharacter(std::string_view text, TextCode code);
size_t FwStrFindLastCharacter(std::string_view text, TextCode code);

constexpr bool FwCharIsBlank(TextCode code) {
  return code == ' ' || code == '\t';
}
constexpr bool FwCharIsDigit(TextCode code) {
  return code >= '0' && code <= '9';
}

// ---- UTF-16 ----

// Characters beyond 16 bits become two escapes, one for each half.
std::string FwStrWideToText(std::u16string_view wide);
// Invalid bytes become U+FFFD. When `strict`, one of them leaves the result empty.
std::u16string FwStrTextToWide(std::string_view text, bool strict = false);

// ---- Numbers ----

// Each skips blanks, takes a number off the text and answers true; the text stays when there is
// none. A number out of range is taken off too, but the answer is false and the value the nearest.
// Base 0 reads a leading "0x" as hexadecimal and a leading "0" as octal.
bool FwStrToL(std::string_view& text, int base, int32_t& value);
bool FwStrToUL(std::string_view& text, int base, uint32_t& value);
bool FwStrToD(std::string_view& text, double& value);

}  // namespace rip
