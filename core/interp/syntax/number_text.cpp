// Reading numbers: short integers at once, the rest by its parts.
#include "core/interp/syntax/number_text.h"

#include <cmath>

#include "framework/real_text.h"

namespace rip {
namespace {

// Turns the text of one whole token into an integer or real object, or answers that it is a name
// or out of range. read_number counts the digits behind the sign and, by the character after them,
// finishes the integer itself or hands over to radix_number or real_number. The object is written
// only when the answer is NumberText::number, and nothing is kept between calls.
constexpr double kLargestReal = 3.4028234663852886e+38;
constexpr size_t kLongToken = 127;  // longer ones must be what an integer can hold
constexpr int kExactPowers = 22;    // powers of ten that a double holds exactly
constexpr int kExactDigits = 15;    // digits that a double holds exactly

constexpr double kPowers[kExactPowers + 1] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                              1e8,  1e9,  1e10, 1e11, 1e12, 1e13, 1e14, 1e15,
                                              1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};

bool is_digit(char c) {
  // Characters below '0' wrap to large values in the cast, so one comparison covers both ends: '/'
  // gives 255.
  return static_cast<unsigned char>(c - '0') < 10;
}

int digit_value(char c) {
  if (is_digit(c)) return c - '0';
  if (c >= 'A' && c <= 'Z') return c - 'A' + 10;
  if (c >= 'a' && c <= 'z') return c - 'a' + 10;
  // Above the largest base, 36, so the digit test in radix_number refuses it.
  return 99;
}

bool fits_integer(double value) {
  // Must be asked before a cast to int32_t, which is undefined for a double outside this range.
  return value >= -2147483648.0 && value <= 2147483647.0;
}

NumberText whole_number(double value, ps_object& number) {
  if (fits_integer(value)) {
    number = ps_integer(static_cast<int32_t>(value));
  } else if (std::fabs(value) < kLargestReal) {
    number = ps_real(value);
  } else {
    return NumberText::out_of_range;
  }
  return NumberText::number;
}

// What follows the '#'. A value that 32 bits can't hold makes the token a name, but for base ten.
NumberText radix_number(int base, std::string_view digits, ps_object& number) {
  if (base < 2 || base > 36 || digits.empty()) return NumberText::name;
  double value = 0;
  for (char c : digits) {
    int digit = digit_value(c);
    if (digit >= base) return NumberText::name;
    // A double can't wrap around as an integer would, so too many digits still end up above the
    // limit tested below.
    value = value * base + digit;
  }
  // So 10#4294967296 becomes a real, while 16#100000000 stays a name.
  if (base == 10) return whole_number(value, number);
  if (value > 4294967295.0) return NumberText::name;
  // The step through uint32_t keeps the bit pattern: 16#FFFFFFFF becomes -1. A direct cast from
  // the double would be undefined there.
  number = ps_integer(static_cast<int32_t>(static_cast<uint32_t>(value)));
  return NumberText::number;
}

size_t count_digits(std::string_view text, size_t from) {
  size_t end = from;
  while (end < text.size() && is_digit(text[end])) ++end;
  return end - from;
}

// A token with a point or an exponent, `whole` digits after the sign.
NumberText real_number(std::string_view text, size_t first, size_t whole, ps_object& number) {
  size_t position = first + whole;
  size_t fraction = 0;
  if (position < text.size() && text[position] == '.') {
    fraction = count_digits(text, ++position);
    position += fraction;
  }
  // A digit on one side of the point is enough: "5." and ".5" pass, "." and "-.e5" are names.
  if (whole + fraction == 0) return NumberText::name;
  bool has_exponent = position < text.size() && (text[position] | 0x20) == 'e';
  if (has_exponent) {
    ++position;
    if (position < text.size() && (text[position] == '+' || text[position] == '-')) ++position;
    size_t digits = count_digits(text, position);
    if (digits == 0) return NumberText::name;
    position += digits;
  }
  // Anything left over makes a name, as in "1.2.3".
  if (position != text.size()) return NumberText::name;

  double value = 0;
  if (!has_exponent && whole + fraction <= kExactDigits) {
    int64_t mantissa = 0;
    // The extra one is for the point. With "-3.25", first is 1, whole 1 and fraction 2; the
    // mantissa 325 is divided by 100 and then negated. Both numbers are exact in a double, so only
    // the division rounds.
    for (char c : text.substr(first, whole + fraction + 1)) {
      if (c != '.') mantissa = mantissa * 10 + (c - '0');
    }
    value = static_cast<double>(mantissa) / kPowers[fraction];
    if (text[0] == '-') value = -value;
  } else {
    read_real(text[0] == '+' ? text.substr(1) : text, value);
  }
  // Written as a negation so that NaN, which fails every comparison, is refused too.
  if (!(std::fabs(value) < kLargestReal)) return NumberText::out_of_range;
  if (text.size() > kLongToken && (!fits_integer(value) || fraction > 9)) {
    return NumberText::out_of_range;
  }
  number = ps_real(value);
  return NumberText::number;
}

}  // namespace

NumberText read_number(std::string_view text, ps_object& number) {
  size_t first = !text.empty() && (text[0] == '-' || text[0] == '+') ? 1 : 0;
  size_t whole = 0;
  int32_t value = 0;
  while (first + whole < text.size() && is_digit(text[first + whole])) {
    // Nine digits can't overflow 32 bits. With more, value is incomplete, and the branches below
    // don't use it.
    if (whole < 9) value = value * 10 + (text[first + whole] - '0');
    ++whole;
  }
  size_t end = first + whole;
  if (end == text.size()) {
    if (whole == 0) return NumberText::name;
    if (whole < 10) {
      number = ps_integer(text[0] == '-' ? -value : value);
      return NumberText::number;
    }
    double large = 0;
    // Starts over from the first digit, as a double. 2147483647 still becomes an integer,
    // 2147483648 a real.
    for (char c : text.substr(first)) large = large * 10 + (c - '0');
    if (text.size() > kLongToken && !fits_integer(large)) return NumberText::out_of_range;
    return whole_number(text[0] == '-' ? -large : large, number);
  }
  if (text[end] == '#') {
    if (whole == 0 || whole > 9 || text[0] == '-') return NumberText::name;
    return radix_number(value, text.substr(end + 1), number);
  }
  if (text[end] != '.' && (text[end] | 0x20) != 'e') return NumberText::name;
  return real_number(text, first, whole, number);
}

}  // namespace rip
