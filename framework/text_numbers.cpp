// Numbers read from text.
#include <algorithm>

#include "framework/integers.h"
#include "framework/real_text.h"
#include "framework/text.h"

namespace rip {
namespace {

int digit_value(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'A' && c <= 'Z') return c - 'A' + 10;
  if (c >= 'a' && c <= 'z') return c - 'a' + 10;
  return 36;
}

std::string_view without_blanks(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(" \t"), text.size()));
}

bool has_hex_prefix(std::string_view text) {
  return text.size() > 1 && text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
}

// A number's sign and magnitude; the latter stops at the limit below.
struct Magnitude {
  static constexpr uint64_t kLimit = uint64_t{1} << 33;

  bool negative = false;
  uint64_t value = 0;
};

bool take_magnitude(std::string_view& text, int base, Magnitude& number) {
  std::string_view rest = without_blanks(text);
  if (!rest.empty() && (rest[0] == '-' || rest[0] == '+')) {
    number.negative = rest[0] == '-';
    rest.remove_prefix(1);
  }
  bool hex = has_hex_prefix(rest);
  if (base == 0) base = hex ? 16 : rest.starts_with('0') ? 8 : 10;
  if (base == 16 && hex) rest.remove_prefix(2);
  size_t count = 0;
  for (; count < rest.size() && digit_value(rest[count]) < base; ++count) {
    number.value = number.value * static_cast<unsigned>(base) + digit_value(rest[count]);
    number.value = std::min(number.value, Magnitude::kLimit);
  }
  if (base < 2 || base > 36 || count == 0) return false;
  text = rest.substr(count);
  return true;
}

}  // namespace

bool FwStrToL(std::string_view& text, int base, int32_t& value) {
  value = 0;
  Magnitude number;
  if (!take_magnitude(text, base, number)) return false;
  int64_t wide = static_cast<int64_t>(number.value);
  if (number.negative) wide = -wide;
  value = bounded<int32_t>(wide);
  return value == wide;
}

bool FwStrToUL(std::string_view& text, int base, uint32_t& value) {
  value = 0;
  Magnitude number;
  if (!take_magnitude(text, base, number)) return false;
  value = bounded<uint32_t>(number.value);
  bool fits = value == number.value;
  if (fits && number.negative) value = -value;
  return fits;
}

bool FwStrToD(std::string_view& text, double& value) {
  std::string_view rest = without_blanks(text);
  size_t length = read_real(rest, value);
  if (length == 0) return false;
  text = rest.substr(length);
  return true;
}

}  // namespace rip
