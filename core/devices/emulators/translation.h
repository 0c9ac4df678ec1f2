// What the emulators of printer languages share: the PostScript text that they write.
//
// An emulator is a machine that takes one byte after the other, and so can stop anywhere and go on
// at the next read. Of its input only numbers, escaped strings and hexadecimal digits reach the
// text; every name in it is the emulator's own.
#pragma once

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <string_view>

namespace rip {

constexpr uint8_t kEscapeCode = 27;

constexpr bool is_ascii_digit(uint8_t byte) {
  return byte >= '0' && byte <= '9';
}
constexpr bool is_ascii_capital(uint8_t byte) {
  return byte >= 'A' && byte <= 'Z';
}

// The bytes that an emulator has not looked at yet.
struct PrinterBytes {
  const uint8_t* next;
  const uint8_t* end;

  bool empty() const { return next == end; }
  size_t size() const { return static_cast<size_t>(end - next); }
  // Takes up to `count` of them and answers how many that were.
  size_t skip(size_t count) {
    count = std::min(count, size());
    next += count;
    return count;
  }
};

class TranslatedText {
 public:
  // What may be written between two questions whether the text is full.
  static constexpr size_t kLongestStep = 512;
  // Of a string in the text. It is a multiple of every size of a column of dots.
  static constexpr uint32_t kLongestString = 65532;

  TranslatedText(char* buffer, size_t size)
      : start_(buffer), next_(buffer), limit_(buffer + size - kLongestStep) {}

  bool full() const { return next_ >= limit_; }
  size_t size() const { return static_cast<size_t>(next_ - start_); }

  void put(char character) { *next_++ = character; }
  void put(std::string_view text) { next_ = std::ranges::copy(text, next_).out; }
  void put_line(const char* name) {
    char* next = next_;
    while (*name) *next++ = *name++;
    *next++ = '\n';
    next_ = next;
  }
  void put_integer(int64_t value) { next_ = std::to_chars(next_, next_ + 20, value).ptr; }
  void put_real(double value) {
    next_ = std::to_chars(next_, next_ + 20, value, std::chars_format::general, 6).ptr;
  }

  // Inside parentheses. The scanner would make a line feed of a carriage return.
  void put_escaped(uint8_t byte) {
    if (kEscaped[byte]) put('\\');
    put(byte == '\r' ? 'r' : static_cast<char>(byte));
  }

  void put_hex(uint8_t byte) { put_hex(&byte, 1); }
  void put_hex(const uint8_t* bytes, size_t count) {
    char* next = next_;
    for (size_t i = 0; i < count; ++i) std::memcpy(next + 2 * i, kHexPairs[bytes[i]].data(), 2);
    next_ = next + 2 * count;
  }

  // A line for the operator. It ends the read, since nothing may be printed while the source's
  // buffer is in use.
  template <typename... Values>
  void complain(const char* format, Values... values) {
    std::snprintf(complaint_, sizeof complaint_, format, values...);
    limit_ = start_;
  }
  std::string_view complaint() const { return complaint_; }

 private:
  static constexpr auto kEscaped = [] {
    std::array<bool, 256> table{};
    for (char special : std::string_view("()\\'\"\r")) table[static_cast<size_t>(special)] = true;
    return table;
  }();
  static constexpr auto kHexPairs = [] {
    std::array<std::array<char, 2>, 256> table{};
    for (size_t i = 0; i < 256; ++i)
      table[i] = {"0123456789abcdef"[i / 16], "0123456789abcdef"[i % 16]};
    return table;
  }();

  char* start_;
  char* next_;
  char* limit_;
  char complaint_[96] = {};
};

// Printable bytes, as a string for the procedure `s`.
class TextRun {
 public:
  void add(uint8_t byte, TranslatedText& text) {
    if (length_++ == 0) text.put('(');
    text.put_escaped(byte);
    if (length_ == TranslatedText::kLongestString) close(text);
  }
  void close(TranslatedText& text) {
    if (length_ != 0) text.put(") s\n");
    length_ = 0;
  }

 private:
  uint32_t length_ = 0;
};

}  // namespace rip
