// Real numbers as text and back, the same in every locale.
#include "framework/real_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

namespace rip {
namespace {

// No double that is printed has more significant digits than this before the zeros begin.
constexpr int kMostDigits = 800;
// A double that is not exactly halfway between two short decimals differs from the middle well
// before this many further digits, so cutting there never changes how a digit is rounded.
constexpr int kGuardDigits = 40;

// The first digits of a positive number, and the power of ten that the first one counts.
struct Decimal {
  char digits[kMostDigits + kGuardDigits + 16];
  int count = 0;  // 0 when the number was rounded to nothing
  int exponent = 0;

  char digit(int i) const { return i >= 0 && i < count ? digits[i] : '0'; }
};

void expand(double value, int count, Decimal& decimal) {
  int kept = std::min(count, kMostDigits);
  char* end = std::to_chars(decimal.digits, std::end(decimal.digits), value,
                            std::chars_format::scientific, kept + kGuardDigits - 1)
                  .ptr;
  char* mark = std::find(decimal.digits, end, 'e');
  const char* power = mark[1] == '+' ? mark + 2 : mark + 1;
  std::from_chars(power, end, decimal.exponent);
  std::copy(decimal.digits + 2, mark, decimal.digits + 1);  // over the decimal point
  decimal.count = kept;
}

// Rounds to `count` digits, which may be 0 (a number just below what is printed) or less.
void round_to(double value, int count, Decimal& decimal) {
  if (count < 0) {
    decimal.count = 0;
    return;
  }
  expand(value, count, decimal);
  if (decimal.digits[decimal.count] < '5') return;
  int i = decimal.count - 1;
  while (i >= 0 && decimal.digits[i] == '9') decimal.digits[i--] = '0';
  if (i >= 0) {
    ++decimal.digits[i];
  } else {
    decimal.digits[0] = '1';
    ++decimal.exponent;
    decimal.count = std::max(decimal.count, 1);
  }
}

void drop_trailing_zeros(std::string& text) {
  if (text.find('.') == std::string::npos) return;
  text.resize(text.find_last_not_of('0') + 1);
  if (text.back() == '.') text.pop_back();
}

void put_fraction(std::string& text, const Decimal& decimal, int first, int count, bool point) {
  if (count > 0 || point) text += '.';
  for (int i = 0; i < count; ++i) text += decimal.digit(first + i);
}

std::string scientific(const Decimal& decimal, int precision, bool alternate, bool trim, char e) {
  std::string text(1, decimal.digit(0));
  put_fraction(text, decimal, 1, precision, alternate);
  if (trim) drop_trailing_zeros(text);
  int power = std::abs(decimal.exponent);
  text += e;
  text += decimal.exponent < 0 ? '-' : '+';
  if (power < 10) text += '0';
  return text + std::to_string(power);
}

std::string fixed(const Decimal& decimal, int precision, bool alternate, bool trim) {
  std::string text;
  for (int i = 0; i <= decimal.exponent; ++i) text += decimal.digit(i);
  if (text.empty()) text = "0";
  put_fraction(text, decimal, decimal.exponent + 1, precision, alternate);
  if (trim) drop_trailing_zeros(text);
  return text;
}

// The text of a positive number.
std::string magnitude(double value, const RealStyle& style) {
  int precision = style.precision < 0 ? 6 : style.precision;
  char letter = style.conversion;
  Decimal decimal;
  if (letter == 'f') {
    if (value > 0) {
      expand(value, 1, decimal);
      int64_t count = int64_t{decimal.exponent} + 1 + precision;
      round_to(value, static_cast<int>(std::min<int64_t>(count, kMostDigits)), decimal);
    }
    if (decimal.count == 0) decimal.exponent = 0;
    return fixed(decimal, precision, style.alternate, false);
  }
  bool general = letter == 'g' || letter == 'G';
  char e = letter == 'g' || letter == 'e' ? 'e' : 'E';
  if (general) precision = std::max(precision, 1) - 1;
  if (value > 0) round_to(value, std::min(precision, kMostDigits - 1) + 1, decimal);
  bool trim = general && !style.alternate;
  if (general && decimal.exponent >= -4 && decimal.exponent <= precision) {
    return fixed(decimal, precision - decimal.exponent, style.alternate, trim);
  }
  return scientific(decimal, precision, style.alternate, trim, e);
}

bool is_digit(char c) {
  return c >= '0' && c <= '9';
}

// The length of the number at the start of the text, its sign included.
size_t number_length(std::string_view text) {
  size_t i = 0;
  auto skip_digits = [&] {
    size_t start = i;
    while (i < text.size() && is_digit(text[i])) ++i;
    return i - start;
  };
  if (i < text.size() && (text[i] == '-' || text[i] == '+')) ++i;
  size_t digits = skip_digits();
  if (i < text.size() && text[i] == '.') {
    ++i;
    digits += skip_digits();
  }
  if (digits == 0) return 0;
  size_t end = i;
  if (i < text.size() && (text[i] == 'e' || text[i] == 'E')) {
    ++i;
    if (i < text.size() && (text[i] == '-' || text[i] == '+')) ++i;
    if (skip_digits() > 0) end = i;
  }
  return end;
}

// Whether a number out of range, written without a sign, is too large rather than too small.
bool is_huge(std::string_view text) {
  size_t e = std::min(text.find_first_of("eE"), text.size());
  size_t point = std::min(text.find('.'), e);
  int64_t power = 0;
  if (e < text.size()) {
    bool negative = text[e + 1] == '-';
    for (char c : text.substr(e + 1)) {
      if (is_digit(c)) power = std::min<int64_t>(power * 10 + (c - '0'), int64_t{1} << 50);
    }
    if (negative) power = -power;
  }
  auto first = static_cast<int64_t>(text.find_first_not_of("0."));
  return static_cast<int64_t>(point) - first + power > 0;
}

}  // namespace

std::string real_to_text(double value, const RealStyle& style) {
  bool upper = style.conversion == 'E' || style.conversion == 'G';
  // Processors disagree on the sign of a result that is not a number.
  if (std::isnan(value)) return upper ? "NAN" : "nan";
  std::string text;
  bool is_zero = false;
  if (std::isinf(value)) {
    text = upper ? "INF" : "inf";
  } else {
    double size = std::fabs(value);
    text = magnitude(size < std::numeric_limits<float>::min() ? 0 : size, style);
    is_zero = text.find_first_of("123456789") >= text.find_first_of("eE");
  }
  char sign = std::signbit(value) && !is_zero ? '-' : style.plus;
  if (sign) text.insert(text.begin(), sign);
  return text;
}

size_t read_real(std::string_view text, double& value) {
  size_t length = number_length(text);
  if (length == 0) return 0;
  std::string_view number = text.substr(0, length);
  bool negative = number[0] == '-';
  if (negative || number[0] == '+') number.remove_prefix(1);
  double read = 0;
  auto result = std::from_chars(number.data(), number.data() + number.size(), read);
  if (result.ec == std::errc::result_out_of_range) {
    read = is_huge(number) ? std::numeric_limits<double>::infinity() : 0;
  }
  value = negative ? -read : read;
  return length;
}

}  // namespace rip
