// Characters of text: taking them apart, counting and finding them.
#include "framework/text.h"

#include <algorithm>
#include <array>

#include "framework/code_page.h"

namespace rip {
namespace {

constexpr uint8_t kEscape = 0x7F;
constexpr char kAlphabet[] = "-0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz";

constexpr std::array<int8_t, 256> escape_digits() {
  std::array<int8_t, 256> digits{};
  digits.fill(-1);
  for (int i = 0; i < 64; ++i) digits[static_cast<uint8_t>(kAlphabet[i])] = static_cast<int8_t>(i);
  return digits;
}
constexpr auto kEscapeDigits = escape_digits();

uint8_t byte_at(std::string_view text, size_t i) {
  return static_cast<uint8_t>(text[i]);
}

TextCharacter invalid_byte(std::string_view text) {
  return {kInvalidCode + byte_at(text, 0), 1, 0xFFFD};
}

TextCharacter first_escape(std::string_view text) {
  if (text.size() < 4) return invalid_byte(text);
  int value = 0;
  for (size_t i = 1; i < 4; ++i) {
    int digit = kEscapeDigits[byte_at(text, i)];
    if (digit < 0) return invalid_byte(text);
    value = value * 64 + digit;
  }
  if (value == 0 || value > 0xFFFF) return invalid_byte(text);
  return {kEscapedCode + static_cast<TextCode>(value), 4, static_cast<char32_t>(value)};
}

// The characters of UTF-8 in its shortest form, no halves of UTF-16 pairs among them.
TextCharacter first_of_utf8(std::string_view text) {
  uint8_t lead = byte_at(text, 0);
  if (lead < 0x80) return {lead, 1, lead};
  size_t length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
  if (lead < 0xC2 || lead > 0xF4 || text.size() < length) return invalid_byte(text);
  char32_t unicode = lead & (0x7F >> length);
  TextCode code = lead;
  for (size_t i = 1; i < length; ++i) {
    uint8_t next = byte_at(text, i);
    if ((next & 0xC0) != 0x80) return invalid_byte(text);
    unicode = unicode << 6 | (next & 0x3F);
    code = code << 8 | next;
  }
  constexpr char32_t kLeast[] = {0, 0, 0x80, 0x800, 0x10000};
  bool is_half = unicode >= 0xD800 && unicode < 0xE000;
  if (unicode < kLeast[length] || unicode > 0x10FFFF || is_half) return invalid_byte(text);
  // Four bytes leave no room for the marks.
  return {length == 4 ? kEscapedCode + unicode : code, length, unicode};
}

std::string escape_of(char32_t half) {
  return {static_cast<char>(kEscape), kAlphabet[half >> 12], kAlphabet[half >> 6 & 63],
          kAlphabet[half & 63]};
}

void append_utf16(std::u16string& wide, char32_t character) {
  if (character >= 0x10000) {
    wide += static_cast<char16_t>(0xD800 + ((character - 0x10000) >> 10));
    character = 0xDC00 + (character & 0x3FF);
  }
  wide += static_cast<char16_t>(character);
}

// Calls visit(position, character) for each character until it answers false.
template <typename Visit>
void each_character(std::string_view text, Visit visit) {
  for (size_t i = 0; i < text.size();) {
    TextCharacter character = first_character(text.substr(i));
    if (character.length == 0 || !visit(i, character)) return;
    i += character.length;
  }
}

}  // namespace

TextCharacter first_character(std::string_view text) {
  if (text.empty() || text[0] == 0) return {};
  uint8_t byte = byte_at(text, 0);
  if (byte == kEscape) return first_escape(text);
  const CodePage& page = code_page();
  if (page.is_utf8) return first_of_utf8(text);
  if (char16_t character = page.characters[byte]) return {byte, 1, character};
  if (page.leads[byte] && text.size() > 1) {
    TextCode code = static_cast<TextCode>(byte << 8 | byte_at(text, 1));
    if (char16_t character = page.characters[code]) return {code, 2, character};
  }
  return invalid_byte(text);
}

TextCode FwStrGetTextCharacter(std::string_view& text) {
  TextCharacter character = first_character(text);
  text.remove_prefix(character.length);
  return character.code;
}

TextCode FwStrGetPrevTextCharacter(std::string_view& text) {
  // No character is longer than four bytes, and whatever is misread before the last one ends before
  // it. Only the second of two bytes can pass for a first.
  const CodePage& page = code_page();
  size_t from = text.size() - std::min<size_t>(text.size(), 4);
  while (!page.is_utf8 && from > 0 && page.leads[byte_at(text, from - 1)]) --from;
  size_t start = from;
  TextCode last = 0;
  each_character(text.substr(from), [&](size_t position, const TextCharacter& character) {
    start = from + position;
    last = character.code;
    return true;
  });
  text = text.substr(0, start);
  return last;
}

std::string text_of_character(TextCode code) {
  if (code & kInvalidCode) return {static_cast<char>(code)};
  if (code & kEscapedCode) {
    TextCode character = code - kEscapedCode;
    if (character <= 0xFFFF) return escape_of(character);
    // It was read from UTF-8 and goes back there.
    code = 0xF0808080 | (character & 0x1C0000) << 6 | (character & 0x3F000) << 4 |
           (character & 0xFC0) << 2 | (character & 0x3F);
  }
  std::string text;
  for (int shift = 24; shift >= 0; shift -= 8) {
    if (code >> shift) text += static_cast<char>(code >> shift);
  }
  return text;
}

TextCode code_of_unicode(char32_t character) {
  if (character == kEscape || character > 0xFFFF) return kEscapedCode + character;
  const CodePage& page = code_page();
  if (!page.is_utf8) {
    TextCode bytes = page.bytes[character];
    return bytes ? bytes : kEscapedCode + character;
  }
  if (character < 0x80) return character;
  if (character < 0x800) return 0xC080 | (character & 0x7C0) << 2 | (character & 0x3F);
  if (character >= 0xD800 && character < 0xE000) return kEscapedCode + character;
  return 0xE08080 | (character & 0xF000) << 4 | (character & 0xFC0) << 2 | (character & 0x3F);
}

size_t FwStrCountCharacters(std::string_view text) {
  size_t count = 0;
  each_character(text, [&](size_t, const TextCharacter&) { return ++count; });
  return count;
}

bool FwStrIsValidText(std::string_view text) {
  bool valid = true;
  each_character(text, [&](size_t, const TextCharacter& character) {
    return valid = !(character.code & kInvalidCode);
  });
  return valid;
}

size_t FwStrWholeCharacters(std::string_view text, size_t limit) {
  if (text.size() <= limit) return text.size();
  size_t end = 0;
  each_character(text, [&](size_t position, const TextCharacter& character) {
    if (position + character.length > limit) return false;
    end = position + character.length;
    return true;
  });
  return end;
}

size_t FwStrFindCharacter(std::string_view text, TextCode code) {
  size_t found = std::string_view::npos;
  each_character(text, [&](size_t position, const TextCharacter& character) {
    if (character.code == code) found = position;
    return character.code != code;
  });
  return found;
}

size_t FwStrFindLastCharacter(std::string_view text, TextCode code) {
  size_t found = std::string_view::npos;
  each_character(text, [&](size_t position, const TextCharacter& character) {
    if (character.code == code) found = position;
    return true;
  });
  return found;
}

std::string FwStrWideToText(std::u16string_view wide) {
  std::string text;
  for (char16_t half : wide) {
    if (half == 0) break;
    text += text_of_character(code_of_unicode(half));
  }
  return text;
}

std::u16string FwStrTextToWide(std::string_view text, bool strict) {
  std::u16string wide;
  bool valid = true;
  each_character(text, [&](size_t, const TextCharacter& character) {
    append_utf16(wide, character.unicode);
    return valid = !strict || !(character.code & kInvalidCode);
  });
  return valid ? wide : std::u16string();
}

}  // namespace rip
