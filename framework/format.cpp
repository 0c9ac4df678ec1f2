// The template formatter: the passages that the arguments keep, then each conversion in turn.
#include "framework/format.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "framework/locale.h"
#include "framework/real_text.h"

namespace rip {
namespace {

constexpr int kMostNesting = 32;
// Templates also come from translation files; a width beyond this is a mistake.
constexpr int kLargestNumber = 1'000'000;

// Takes a decimal number off the text; `none` where there is no digit.
int take_number(std::string_view& text, int none) {
  if (text.empty() || !FwCharIsDigit(static_cast<uint8_t>(text[0]))) return none;
  int number = 0;
  for (; !text.empty() && FwCharIsDigit(static_cast<uint8_t>(text[0])); text.remove_prefix(1)) {
    number = std::min(number * 10 + (text[0] - '0'), kLargestNumber);
  }
  return number;
}

bool take(std::string_view& text, char c) {
  if (!text.starts_with(c)) return false;
  text.remove_prefix(1);
  return true;
}

void take_flags(std::string_view& text, Conversion& conversion) {
  for (;; text.remove_prefix(1)) {
    char flag = text.empty() ? 0 : text[0];
    if (flag == '-') {
      conversion.left = true;
    } else if (flag == '0') {
      conversion.zeros = true;
    } else if (flag == '#') {
      conversion.alternate = true;
    } else if (flag == '+' || (flag == ' ' && conversion.plus == '+')) {
      conversion.plus = '+';
    } else if (flag == ' ') {
      conversion.plus = ' ';
    } else {
      return;
    }
  }
}

bool is_text(char letter) {
  return letter == 's' || letter == 't';
}

// Either kind is one 32-bit word, whatever the conversion makes of it.
bool is_integer(const FwTextArg& argument) {
  return argument.kind == FwTextArg::Kind::int32 || argument.kind == FwTextArg::Kind::uint32;
}

// Leaves of a template what its arguments keep of the alternatives and passages.
class Selection {
 public:
  Selection(std::span<const FwTextArg> arguments, std::vector<Conversion>& kept)
      : arguments_(arguments), kept_(kept) {}

  bool run(std::string_view text) { return copy(text, true, 0) == 0; }
  size_t used() const { return used_; }  // arguments that selected something

 private:
  static constexpr char kWrong = '!';

  // Goes on to the end of the structure that the text is in, and answers the letter of that end.
  char copy(std::string_view& text, bool keep, int depth) {
    for (;;) {
      Conversion next;
      if (!next_conversion(text, next)) return kWrong;
      char letter = next.letter;
      bool is_structure = letter == '(' || letter == '{';
      bool is_end = letter == 0 || letter == '|' || letter == ')' || letter == '}';
      if (is_structure || is_end) next.letter = 0;
      if (keep) kept_.push_back(next);
      if (is_end) return letter;
      if (is_structure && !choose(letter, text, keep, depth + 1)) return kWrong;
    }
  }

  bool choose(char letter, std::string_view& text, bool keep, int depth) {
    uint32_t selected = 0;
    if (depth > kMostNesting) return false;
    if (keep) {
      if (used_ == arguments_.size() || !is_integer(arguments_[used_])) return false;
      selected = arguments_[used_++].uint32;
    }
    if (letter == '{') return copy(text, keep && selected != 0, depth) == '}';
    for (uint32_t alternative = 0;; ++alternative) {
      char end = copy(text, keep && alternative == selected, depth);
      if (end == ')') return selected <= alternative;
      if (end != '|') return false;
    }
  }

  std::span<const FwTextArg> arguments_;
  std::vector<Conversion>& kept_;
  size_t used_ = 0;
};

class Output {
 public:
  Output(FormatMode mode, std::span<const FwTextArg> arguments, bool by_position)
      : mode_(mode), arguments_(arguments), by_position_(by_position) {}

  bool run(const std::vector<Conversion>& conversions) {
    auto texts = std::count_if(conversions.begin(), conversions.end(),
                               [](const Conversion& c) { return is_text(c.letter); });
    bool marks = mode_ == FormatMode::translate && texts > 1;
    for (const Conversion& conversion : conversions) {
      put_literal(conversion.before);
      if (conversion.letter == '%') out_ += '%';
      if (conversion.letter == 0 || conversion.letter == '%') continue;
      if (!put(conversion)) return false;
      if (marks && is_text(conversion.letter)) out_ += kTextMarker;
    }
    return true;
  }
  const std::string& text() const { return out_; }

 private:
  void put_literal(std::string_view text) {
    if (mode_ != FormatMode::translate || FwStrIsValidText(text)) {
      out_ += text;
      return;
    }
    while (TextCode code = FwStrGetTextCharacter(text)) {
      out_ += text_of_character(code & kInvalidCode ? '?' : code);
    }
  }

  const FwTextArg* next_argument() {
    return next_ < arguments_.size() ? &arguments_[next_++] : nullptr;
  }

  // A width or precision that may come from an argument.
  bool resolve(int& number) {
    if (number != Conversion::kFromArgument) return true;
    const FwTextArg* argument = next_argument();
    if (!argument || !is_integer(*argument)) return false;
    number = std::clamp(argument->int32, -1, kLargestNumber);
    return true;
  }

  bool put(Conversion conversion) {
    if ((conversion.position >= 0) != by_position_) return false;
    if (by_position_) next_ = static_cast<size_t>(conversion.position);
    if (!resolve(conversion.width) || !resolve(conversion.precision)) return false;
    const FwTextArg* argument = next_argument();
    if (!argument) return false;
    switch (conversion.letter) {
      case 's':
      case 't':
        if (argument->kind != FwTextArg::Kind::text) return false;
        put_text(*argument, conversion);
        return true;
      case 'e':
      case 'E':
      case 'f':
      case 'g':
      case 'G':
        if (argument->kind != FwTextArg::Kind::real) return false;
        put_real(argument->real, conversion);
        return true;
      case 'p':
      case 'P':
        if (argument->kind != FwTextArg::Kind::address) return false;
        put_address(argument->address, conversion);
        return true;
      case 'n':
        if (argument->kind != FwTextArg::Kind::counter) return false;
        if (argument->counter) *argument->counter = static_cast<int32_t>(out_.size());
        return true;
      default:
        if (!is_integer(*argument)) return false;
        put_integer(argument->uint32, conversion);
        return true;
    }
  }

  void put_text(const FwTextArg& argument, const Conversion& conversion) {
    std::string_view text;
    if (argument.text) {
      text = argument.length < 0 ? std::string_view(argument.text)
                                 : std::string_view(argument.text, argument.length);
    }
    if (conversion.precision >= 0) {
      text = text.substr(0, FwStrWholeCharacters(text, conversion.precision));
    }
    pad("", text, conversion);
  }

  void put_real(double value, const Conversion& conversion) {
    RealStyle style = {conversion.letter, conversion.precision, conversion.alternate,
                       conversion.plus};
    std::string text = real_to_text(value, style);
    if (mode_ == FormatMode::local) text = FwLocalNumber(text);
    size_t sign = text.find_first_not_of("-+ ");
    pad(text.substr(0, sign), text.substr(sign), conversion);
  }

  // With all its digits, as the memory manager writes them.
  void put_address(const void* address, const Conversion& conversion) {
    std::string text(2 * sizeof address, '0');
    auto digit = text.rbegin();
    for (auto bits = reinterpret_cast<uintptr_t>(address); bits; bits /= 16) {
      *digit++ = "0123456789ABCDEF"[bits % 16];
    }
    pad("", text, conversion);
  }

  void put_integer(uint32_t value, const Conversion& conversion) {
    char letter = conversion.letter;
    if (letter == 'c') {
      pad("", text_of_character(value), conversion);
      return;
    }
    std::string_view prefix;
    if (letter == 'd' || letter == 'i') {
      int32_t number = conversion.half ? static_cast<int16_t>(value) : static_cast<int32_t>(value);
      value = number < 0 ? -static_cast<uint32_t>(number) : number;
      prefix = number < 0 ? "-" : conversion.plus == '+' ? "+" : conversion.plus == ' ' ? " " : "";
    } else if (conversion.half) {
      value &= 0xFFFF;
    }
    int base = letter == 'o' ? 8 : letter == 'x' || letter == 'X' ? 16 : 10;
    if (conversion.alternate && base != 10) {
      prefix = base == 8 ? "0" : letter == 'x' ? "0x" : "0X";
    }
    char digits[32];
    std::string text(digits, std::to_chars(digits, std::end(digits), value, base).ptr);
    if (letter == 'X') std::transform(text.begin(), text.end(), text.begin(), ::toupper);
    int missing = conversion.precision - static_cast<int>(text.size());
    if (missing > 0) text.insert(0, missing, '0');
    pad(prefix, text, conversion);
  }

  void pad(std::string_view prefix, std::string_view text, const Conversion& conversion) {
    int missing = conversion.width - static_cast<int>(prefix.size() + text.size());
    std::string fill(std::max(missing, 0), ' ');
    bool zeros = conversion.zeros && (is_text(conversion.letter) || !conversion.left);
    if (zeros) std::fill(fill.begin(), fill.end(), '0');
    if (!conversion.left && !zeros) out_ += fill;
    out_ += prefix;
    if (!conversion.left && zeros) out_ += fill;
    out_ += text;
    if (conversion.left) out_ += fill;
  }

  FormatMode mode_;
  std::span<const FwTextArg> arguments_;
  bool by_position_;
  size_t next_ = 0;
  std::string out_;
};

}  // namespace

bool next_conversion(std::string_view& text, Conversion& conversion) {
  conversion = {};
  // No character of two bytes has a '%' for its second.
  size_t start = std::min(text.find('%'), text.size());
  conversion.before = text.substr(0, start);
  text.remove_prefix(start);
  if (!take(text, '%')) return true;
  if (take(text, '[')) {
    conversion.position = take_number(text, -1);
    if (conversion.position < 0 || !take(text, ']')) return false;
  }
  take_flags(text, conversion);
  conversion.width = take(text, '*') ? Conversion::kFromArgument : take_number(text, -1);
  if (take(text, '.')) {
    conversion.precision = take(text, '*') ? Conversion::kFromArgument : take_number(text, 0);
  }
  conversion.half = take(text, 'h');
  if (!conversion.half && !take(text, 'l')) take(text, 'L');
  constexpr std::string_view kLetters = "diuoxXcsteEfgGpPn%(|){}";
  if (text.empty() || kLetters.find(text[0]) == std::string_view::npos) return false;
  conversion.letter = text[0];
  text.remove_prefix(1);
  return true;
}

bool format_template(std::string& out, FormatMode mode, std::string_view text,
                     std::span<const FwTextArg> arguments) {
  std::vector<Conversion> conversions;
  Selection selection(arguments, conversions);
  if (!selection.run(text)) return false;
  bool by_position = std::any_of(conversions.begin(), conversions.end(),
                                 [](const Conversion& c) { return c.position >= 0; });
  Output output(mode, arguments.subspan(selection.used()), by_position);
  if (!output.run(conversions)) return false;
  out += output.text();
  return true;
}

size_t FwStrPrintf(FwStrRecord& record, FormatMode mode, std::string_view text,
                   std::span<const FwTextArg> arguments) {
  std::string out;
  return format_template(out, mode, text, arguments) ? FwStrPutTextString(record, out) : 0;
}

}  // namespace rip
