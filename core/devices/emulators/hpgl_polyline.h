// The points of HP-GL/2's command PE, which most drivers write lines in. A number is a string of
// digits of six bits, or of five, the lowest first; bytes from the upper half of their range end
// it.
#pragma once

#include "core/devices/emulators/translation.h"

namespace rip {

// Decodes the bytes of one PE and writes its points as coordinates, with two flags and the letters
// behind them. begin() comes first and resets everything; take() gathers digits in value_ until
// one ends the number, and meaning_ then says whether that is a pen, a fraction or half of a
// point. Neighbouring points with equal flags share a list. The caller must end with write(), or
// the last list lacks its PE.
class EncodedPolyline {
 public:
  void begin() { *this = EncodedPolyline(); }

  void take(uint8_t byte, TranslatedText& text) {
    if (bits_ == 5) byte &= 0x7F;
    switch (byte) {
      case '7':
        bits_ = 5;
        return;
      case ':':
        meaning_ = Meaning::pen;
        return;
      case '>':
        meaning_ = Meaning::fraction;
        return;
      case '<':
        next_.pen_is_up = true;
        return;
      case '=':
        next_.is_absolute = true;
        return;
    }
    // Six-bit digits are 63 to 126, or 191 to 254 at the end of a number; five-bit ones are 63 to
    // 94 and 95 to 126. So 71 and 194 give 8 | 3 << 6 = 200, which is 100 with bit 0 as its sign.
    const int base = 1 << bits_, last = bits_ == 5 ? 95 : 191;
    const bool ends = byte >= last && byte < last + base;
    if (!ends && (byte < 63 || byte >= 63 + base)) return;
    const uint64_t digit = byte - (ends ? last : 63);
    if (shift_ < kLongestNumber) value_ |= digit << shift_;
    shift_ += bits_;
    if (ends) end_number(text);
  }

  // The points so far, with what they are behind them.
  void write(TranslatedText& text) {
    if (points_ == 0) return;
    text.put(now_.is_absolute ? "1 " : "0 ");
    text.put(now_.pen_is_up ? "1 PE\n" : "0 PE\n");
    points_ = 0;
  }

 private:
  struct Move {
    bool is_absolute = false, pen_is_up = false;
    bool operator==(const Move&) const = default;
  };
  enum class Meaning : uint8_t { x, y, pen, fraction };
  static constexpr int kLongestNumber = 48;
  static constexpr int32_t kMostPoints = 10000;  // on the operand stack

  void end_number(TranslatedText& text) {
    const auto whole = static_cast<int64_t>(value_ >> 1);
    const int64_t number = value_ & 1 ? -whole : whole;
    value_ = 0;
    shift_ = 0;
    switch (meaning_) {
      case Meaning::pen:
        // The points so far must be drawn before the pen changes.
        write(text);
        text.put_integer(number);
        text.put(" SP\n");
        break;
      case Meaning::fraction:
        // The limit keeps 1 << fraction_ within an int.
        fraction_ = static_cast<int>(std::clamp<int64_t>(number, 0, 30));
        break;
      case Meaning::x:
        if (points_ == kMostPoints || next_ != now_) write(text);
        now_ = next_;
        put_coordinate(number, text);
        meaning_ = Meaning::y;
        return;
      case Meaning::y:
        put_coordinate(number, text);
        ++points_;
        // Flags hold for one point; the next is relative and drawn unless told otherwise.
        next_ = {};
        break;
    }
    meaning_ = Meaning::x;
  }

  void put_coordinate(int64_t number, TranslatedText& text) const {
    constexpr double kFarthest = 1e9;
    char digits[24];
    const double value =
        std::clamp(static_cast<double>(number) / (1 << fraction_), -kFarthest, kFarthest);
    // With fraction_ at 1, the number 5 is written as 2.5000.
    const int places = fraction_ > 0 ? 4 : 0;
    const auto end =
        std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, places);
    text.put(std::string_view(digits, end.ptr));
    text.put(' ');
  }

  int bits_ = 6, fraction_ = 0, shift_ = 0;
  uint64_t value_ = 0;
  Meaning meaning_ = Meaning::x;
  Move now_, next_;
  int32_t points_ = 0;
};

}  // namespace rip
