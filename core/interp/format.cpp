// The core's own printf.
#include "core/interp/format.h"

#include <algorithm>
#include <string_view>

#include "framework/real_text.h"

namespace rip {
namespace {

// Turns a printf format and its arguments into a string. Plain characters are copied; behind a
// percent sign the flags, width, precision and length are parsed into a Conversion, from which the
// letter's own function makes the text. Padding to the width comes last and is the same for every
// letter. All steps draw on one argument list, so they must run in the order of the format: a
// starred width, a starred precision, then the value.
enum class Length { normal, short_, long_ };

// One conversion, as it stands behind its percent sign.
struct Conversion {
  bool space = false;
  bool alternate = false;
  bool plus = false;
  bool left = false;
  bool zeros = false;
  int width = 0;
  // Negative means not given: strings are then taken whole and integers get at least one digit.
  int precision = -1;
  Length length = Length::normal;
};

// va_list may be an array type, which decays when passed on. Inside a struct it can go by
// reference, so that each function carries on where the last one stopped.
struct Arguments {
  va_list list;
};

int read_number(const char*& format, Arguments& arguments) {
  if (*format == '*') {
    ++format;
    return va_arg(arguments.list, int);
  }
  int value = 0;
  for (; *format >= '0' && *format <= '9'; ++format) {
    // Capped at every digit, so that a long run of digits can't overflow the int.
    value = std::min(value * 10 + (*format - '0'), 100000);
  }
  return value;
}

void read_flags(const char*& format, Conversion& conversion) {
  for (;; ++format) {
    // A leading zero is taken here as a flag, so 05 means zero fill and width 5.
    switch (*format) {
      case ' ':
        conversion.space = true;
        break;
      case '#':
        conversion.alternate = true;
        break;
      case '+':
        conversion.plus = true;
        break;
      case '-':
        conversion.left = true;
        break;
      case '0':
        conversion.zeros = true;
        break;
      default:
        return;
    }
  }
}

Conversion read_conversion(const char*& format, Arguments& arguments) {
  Conversion conversion;
  read_flags(format, conversion);
  conversion.width = read_number(format, arguments);
  // Only a starred width can be negative; it asks for left alignment in the width without its
  // sign.
  if (conversion.width < 0) {
    conversion.left = true;
    conversion.width = -conversion.width;
  }
  // A point without digits gives precision 0, which empties a string but still leaves an integer
  // one digit.
  if (*format == '.') conversion.precision = read_number(++format, arguments);
  for (; *format == 'h' || *format == 'l' || *format == 'z'; ++format) {
    conversion.length = *format == 'h' ? Length::short_ : Length::long_;
  }
  return conversion;
}

int64_t next_signed(Length length, Arguments& arguments) {
  // The argument must really be 64 bits wide, whichever of l, ll or z was written.
  if (length == Length::long_) return va_arg(arguments.list, int64_t);
  int value = va_arg(arguments.list, int);
  // Short arguments arrive promoted to int and are cut back here: 70000 becomes 4464.
  return length == Length::short_ ? static_cast<int16_t>(value) : value;
}

std::string digits_of(uint64_t value, int least, unsigned base, bool upper_case) {
  constexpr int kMostDigits = 32;
  const char* set = upper_case ? "0123456789ABCDEF" : "0123456789abcdef";
  std::string text;
  // The body runs once even for 0, which gives the digit 0.
  do {
    text += set[value % base];
    value /= base;
  } while (value);
  size_t wanted = static_cast<size_t>(std::clamp(least, 1, kMostDigits));
  // The digits still stand lowest first, so zeros added at the end become leading ones: 42 with at
  // least 5 digits goes from 24 to 24000 to 00042.
  if (text.size() < wanted) text.resize(wanted, '0');
  std::reverse(text.begin(), text.end());
  return text;
}

std::string signed_text(const Conversion& conversion, Arguments& arguments) {
  int64_t value = next_signed(conversion.length, arguments);
  // Negated as unsigned, since the lowest int64_t has no positive counterpart.
  uint64_t magnitude = value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
  const char* sign = value < 0 ? "-" : conversion.space ? " " : conversion.plus ? "+" : "";
  return sign + digits_of(magnitude, conversion.precision, 10, false);
}

std::string unsigned_text(char letter, const Conversion& conversion, Arguments& arguments) {
  uint64_t value = static_cast<uint64_t>(next_signed(conversion.length, arguments));
  // next_signed has extended the sign to 64 bits; without the mask an int of -1 would print as
  // sixteen f's in hexadecimal instead of eight.
  if (conversion.length != Length::long_) value &= 0xffffffff;
  if (letter == 'u') return digits_of(value, conversion.precision, 10, false);
  if (conversion.length == Length::short_) value &= 0xffff;
  unsigned base = letter == 'o' ? 8 : 16;
  const char* prefix = !conversion.alternate ? ""
                       : letter == 'o'       ? "0"
                       : letter == 'x'       ? "0x"
                                             : "0X";
  return prefix + digits_of(value, conversion.precision, base, letter == 'X');
}

std::string string_text(const Conversion& conversion, Arguments& arguments) {
  const char* text = va_arg(arguments.list, const char*);
  if (conversion.precision < 0) return text;
  const char* limit = text + conversion.precision;
  // The search stops at the precision, so a text at least that long needs no terminating zero.
  return std::string(text, std::find(text, limit, '\0'));
}

// Answers false for a letter that is no conversion.
bool convert(char letter, const Conversion& conversion, Arguments& arguments, std::string& text) {
  switch (letter) {
    case 'd':
    case 'i':
      text = signed_text(conversion, arguments);
      return true;
    case 'u':
    case 'o':
    case 'x':
    case 'X':
      text = unsigned_text(letter, conversion, arguments);
      return true;
    case 'c':
      text = static_cast<char>(va_arg(arguments.list, int));
      return true;
    case 's':
      text = string_text(conversion, arguments);
      return true;
    case 'e':
    case 'E':
    case 'f':
    case 'F':
    case 'g':
    case 'G':
      text = real_to_text(va_arg(arguments.list, double));
      return true;
    default:
      return false;
  }
}

}  // namespace

std::string format_vtext(const char* format, va_list list) {
  Arguments arguments;
  // Works on a copy, so the caller's list is not advanced.
  va_copy(arguments.list, list);
  std::string result, text;
  while (*format) {
    if (*format != '%') {
      result += *format++;
      continue;
    }
    Conversion conversion = read_conversion(++format, arguments);
    // A format that ends inside a conversion drops that conversion.
    if (!*format) break;
    char letter = *format++;
    // A letter that is no conversion stands for itself, which is also how a doubled percent sign
    // yields one.
    if (!convert(letter, conversion, arguments, text)) {
      result += letter;
      continue;
    }
    size_t width = static_cast<size_t>(conversion.width);
    // Compared before subtracting, as the unsigned difference would wrap for a text longer than
    // the width; such a text is kept whole.
    std::string fill(width > text.size() ? width - text.size() : 0, conversion.zeros ? '0' : ' ');
    result += conversion.left ? text + fill : fill + text;
  }
  va_end(arguments.list);
  return result;
}

std::string format_text(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = format_vtext(format, arguments);
  va_end(arguments);
  return text;
}

}  // namespace rip
