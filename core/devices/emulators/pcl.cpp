// PCL, the language of office printers, as calls: text becomes strings, and a command its data in
// hexadecimal, its value and a name.
#include <utility>

#include "core/devices/emulators/emulator_device.h"
#include "core/devices/emulators/emulators.h"
#include "core/devices/emulators/loaded_pcl.h"
#include "core/devices/emulators/pcl_commands.h"
#include "core/interp/syntax/printer_languages.h"

namespace rip {
namespace pcl {
namespace {

constexpr auto kControlNames = [] {
  std::array<const char*, ' ' + 1> names{};
  names['\b'] = "bs";
  names['\t'] = "ht";
  names['\n'] = "lf";
  names['\f'] = "ff";
  names['\r'] = "cr";
  names[14] = "ssf";
  names[15] = "spf";
  names[' '] = "sp";
  return names;
}();

const char* two_character_name(uint8_t second) {
  switch (second) {
    case '9':
      return "chm";
    case '=':
      return "hlf";
    case 'Y':
      return "edf";
    case 'Z':
      return "ddf";
  }
  return nullptr;
}

// A value as it comes, digit by digit.
struct Number {
  int64_t whole = 0;
  double fraction = 0, scale = 1;
  bool has_sign = false, negative = false;

  void add_digit(uint8_t digit) { whole = std::min<int64_t>(whole * 10 + digit - '0', INT32_MAX); }
  void add_decimal(uint8_t digit) {
    if (scale < 1e-12) return;
    scale *= 0.1;
    fraction += (digit - '0') * scale;
  }
  int64_t integer() const { return negative ? -whole : whole; }
  uint32_t count() const { return negative ? 0 : static_cast<uint32_t>(whole); }

  void write(TranslatedText& text, double factor = 1) const {
    if (fraction == 0 && factor == 1) return text.put_integer(integer());
    const double size = (static_cast<double>(whole) + fraction) * factor;
    text.put_real(negative ? -size : size);
  }
};

// Of the stream that is read, with the commands that are read again before it goes on.
Loaded loaded;
std::string loaded_again;

class Pcl {
 public:
  // The next letter may need the fonts and macros that this one has loaded.
  static constexpr std::string_view kGoesOnIn = language::kPcl;
  static constexpr std::string_view kProlog =
      "%!\n%%BeginProcSet: PCL Emulator 2.0 0\n\n/TsnPCL /ProcSet findresource begin\nBEGIN\n\n";
  static constexpr std::string_view kEnd = "\nEND\n";
  static constexpr int32_t kHandle = 12;
  static constexpr bool kTakesInstall = true;

  bool translate(PrinterBytes& input, TranslatedText& text) {
    if (!std::exchange(has_begun_, true)) load_again();
    take(again_, text);
    take(input, text);
    return true;
  }

  // Nothing but data holds what ends a document: behind it a command has lost its rest.
  uint32_t left_in_command() const { return state_ == State::data && again_.empty() ? left_ : 0; }

  bool finish(TranslatedText& text) {
    if (state_ == State::job_line_start) give_back_job_prefix(text);
    run_.close(text);
    if (state_ == State::data && carrier_) text.put("> ");
    // A letter whose pages are all bare for want of its pictures isn't done.
    return state_ < State::group && (has_marks_ || !lacks_picture_);
  }

 private:
  void take(PrinterBytes& input, TranslatedText& text) {
    while (!input.empty() && !text.full()) {
      if (state_ == State::data) {
        take_data(input, text);
        continue;
      }
      const uint8_t byte = *input.next++;
      if (state_ == State::text) {
        take_text(byte, text);
      } else {
        take_sequence(byte, text);
      }
      if (is_loading_) loaded.add(&byte, 1);
    }
  }

  // ---- Fonts, macros and patterns

  void load_again() {
    if (std::exchange(loaded.stream, stream_of_job()) != stream_of_job()) {
      loaded.items.clear();
      for (auto& names : loaded.numbers) names.clear();
    }
    loaded.forget_temporary();
    loaded_again = loaded.commands();
    const auto* first = reinterpret_cast<const uint8_t*>(loaded_again.data());
    again_ = {first, first + loaded_again.size()};
  }

  bool in_macro() const { return units_outside_ != 0; }

  void note_macro(uint8_t terminator) {
    if (in_macro() && is_loading_) return;  // it calls another
    const int64_t value = number_.integer();
    if (terminator == 'Y') loaded.chosen[Loaded::macro] = value;
    if (terminator != 'X') return;
    if (is_loading_) loaded.add("X");
    is_loading_ = in_macro();
    if (is_loading_) {
      loaded.begin(Loaded::macro);
      loaded.add("\33&f0");
    } else if (value >= 6) {
      loaded.control(Loaded::macro, value < 9 ? value - 6 : value - 5);
    }
  }

  void note_font_or_pattern(uint8_t terminator) {
    const int64_t value = number_.integer();
    if (parameter_ == '*' && group_ == 'c') {
      if (terminator == 'D') loaded.chosen[Loaded::font] = value;
      if (terminator == 'E') character_ = value;
      if (terminator == 'F') loaded.control(Loaded::font, value);
      if (terminator == 'G') loaded.chosen[Loaded::pattern] = value;
      if (terminator == 'Q') loaded.control(Loaded::pattern, value);
      is_loading_ = terminator == 'W' && value > 0;
      if (is_loading_) {
        loaded.begin(Loaded::pattern);
        loaded.add("\33*c" + std::to_string(value));
      }
    } else if (group_ == 's' && terminator == 'W') {
      const bool is_header = parameter_ == ')';
      if (is_header) loaded.begin(Loaded::font);
      is_loading_ = is_header || loaded.resume(Loaded::font);
      if (is_loading_)
        loaded.add("\33*c" + std::to_string(character_) + (is_header ? "E\33)s" : "E\33(s") +
                   std::to_string(value));
    }
  }

  // Some form systems call their fonts and macros by names, which have numbers of their own here.
  void take_name(TranslatedText& text) {
    enum : uint8_t { kChooseFont, kNameFont, kPrimary, kSecondary, kChooseMacro, kNameMacro };
    if (loaded.name.empty()) return;
    const auto what = static_cast<uint8_t>(loaded.name[0]);
    if (what > kNameMacro) return;
    const Loaded::Kind kind = what >= kChooseMacro ? Loaded::macro : Loaded::font;
    const std::string name = loaded.name.substr(1);
    if (what == kNameFont || what == kNameMacro) {
      loaded.numbers[kind][name] = loaded.chosen[kind];
      return;
    }
    const int64_t number = loaded.number_of(kind, name);
    run_.close(text);
    if (what == kPrimary || what == kSecondary)
      return choose_font(number, 'x', what == kPrimary, text);
    if (!in_macro() || !is_loading_) loaded.chosen[kind] = number;
    text.put_integer(number);
    text.put_line(kind == Loaded::macro ? " macid" : " fid");
  }

  enum class State : uint8_t {
    text,
    job_line_start,  // where a line of PJL may begin
    job_line,
    escape,
    // From here on a command has begun.
    group,
    value_start,
    whole_digits,
    decimals,
    data,
  };

  static constexpr std::string_view kJobPrefix = "@PJL", kOtherPrefix = "!R!";  // of one make
  static constexpr uint8_t kNoGroup = 1;
  static constexpr int64_t kLeaveLanguage = -12345;
  static constexpr uint32_t kDataLine = 64;
  static constexpr double kUsualUnits = 300;

  void write_name(const char* name, TranslatedText& text) {
    run_.close(text);
    text.put_line(name);
  }

  void warn(const char* warning, TranslatedText& text) {
    if (!plotting_) text.complain("warning: %s\n", warning);
    state_ = State::text;
  }

  void take_text(uint8_t byte, TranslatedText& text) {
    if (byte == kEscapeCode) {
      state_ = State::escape;
    } else if (plotting_) {
      look_for_drawing(byte, text);
    } else if (byte <= ' ' && kControlNames[byte]) {
      write_name(kControlNames[byte], text);
    } else {
      has_marks_ = true;
      if (in_utf8_ && byte > '~') warn_of_utf8(text);
      run_.add(byte, text);
    }
  }

  // Office drivers switch to HP-GL/2 for the lines of tables and for charts, and set up its pens
  // also where a page has none.
  void look_for_drawing(uint8_t byte, TranslatedText& text) {
    static constexpr std::array<std::string_view, 11> kDrawing = {
        "PD", "PE", "EA", "ER", "RA", "RR", "FP", "EP", "CI", "WG", "LB"};
    const char command[] = {std::exchange(last_letter_, static_cast<char>(byte)), last_letter_};
    if (lacks_drawing_ || !std::ranges::count(kDrawing, std::string_view(command, 2))) return;
    lacks_drawing_ = true;
    text.complain(
        "%%%%[ Warning: The page lacks its lines and charts: send them as raster graphics ]%%%%\n");
  }

  void leave_out_picture(TranslatedText& text) {
    if (std::exchange(lacks_picture_, true)) return;
    text.complain("%%%%[ Warning: The page lacks its colour pictures: send PostScript ]%%%%\n");
  }

  // Of a palette, by its number. Light text on dark panels would be black, too.
  void look_for_colour(TranslatedText& text) {
    if (!in_colour_ || number_.integer() == black_ || std::exchange(lacks_colours_, true)) return;
    text.complain(
        "%%%%[ Warning: The page lacks its colours, and is all black: send PostScript ]%%%%\n");
  }

  void warn_of_utf8(TranslatedText& text) {
    if (std::exchange(has_utf8_, true)) return;
    text.complain(
        "%%%%[ Warning: Accents are wrong: the text is in UTF-8, send it in 8 bits ]%%%%\n");
  }

  // ---- Job control

  void give_back_job_prefix(TranslatedText& text) {
    for (char letter : prefix_.substr(0, matched_)) run_.add(static_cast<uint8_t>(letter), text);
  }

  void expect_job_line() {
    state_ = State::job_line_start;
    matched_ = 0;
  }

  void take_job_prefix(uint8_t byte, TranslatedText& text) {
    if (matched_ == 0) prefix_ = byte == kOtherPrefix[0] ? kOtherPrefix : kJobPrefix;
    if (byte == prefix_[matched_]) {
      if (++matched_ == prefix_.size()) state_ = State::job_line;
      return;
    }
    give_back_job_prefix(text);
    state_ = State::text;
    take_text(byte, text);
  }

  void reset(TranslatedText& text) {
    plotting_ = false;
    is_loading_ = false;
    loaded.forget_temporary();
    in_colour_ = in_utf8_ = false;
    units_ = kUsualUnits;
    units_outside_ = 0;
    write_name("dv", text);
  }

  void change_language(uint8_t terminator, TranslatedText& text) {
    if (terminator == 'X' && number_.integer() == kLeaveLanguage) {
      reset(text);
      expect_job_line();
    } else if (terminator == 'A' || terminator == 'B') {
      plotting_ = terminator == 'B';
      number_.write(text);
      text.put_line(plotting_ ? " hpglent" : " pclent");
    }
  }

  // ---- Data

  // Without a command they are passed over.
  void begin_data(const Command* carrier, TranslatedText& text) {
    carrier_ = carrier;
    loaded.name.clear();
    copied_ = 0;
    left_ = number_.count();
    after_data_ = state_;
    state_ = State::data;
    if (carrier) text.put('<');
    if (left_ == 0) end_data(text);
  }

  void end_data(TranslatedText& text) {
    state_ = after_data_;
    is_loading_ = in_macro();
    if (describes_rows()) follow_rows(text);
    if (holds_name()) take_name(text);
    if (!carrier_) return;
    text.put("> ");
    text.put_integer(copied_);
    text.put(' ');
    text.put_line(carrier_->name);
  }

  // No command has a use for more than a string holds.
  void take_data(PrinterBytes& input, TranslatedText& text) {
    const uint32_t room = carrier_ ? TranslatedText::kLongestString - copied_ : 0;
    const uint8_t* first = input.next;
    const uint32_t wanted = room ? std::min({left_, room, kDataLine - copied_ % kDataLine}) : left_;
    const auto count = static_cast<uint32_t>(input.skip(wanted));
    if (is_loading_) loaded.add(first, count);
    if (!carrier_ && parameter_ == '*' && group_ == 'v') note_pixels(first, count);
    if (holds_name() && loaded.name.size() + count <= TranslatedText::kLongestString)
      loaded.name.append(reinterpret_cast<const char*>(first), count);
    for (uint32_t i = 0; describes_rows() && i < count && copied_ < rows_.size(); ++i) {
      rows_[copied_++] = first[i];
    }
    if (room) {
      text.put_hex(first, count);
      copied_ += count;
      if (copied_ % kDataLine == 0) text.put('\n');
    }
    left_ -= count;
    if (left_ == 0) end_data(text);
  }

  // The second byte of their description says how a pixel is written, the third in how many bits.
  void note_pixels(const uint8_t* first, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i, ++copied_) {
      if (copied_ == 1 || copied_ == 2) in_colour_ = first[i] > 1 || (copied_ == 2 && in_colour_);
    }
  }

  bool holds_name() const { return parameter_ == '&' && group_ == 'n'; }

  // Ink printers have a command of their own for the resolution, which tells the inks, too.
  bool describes_rows() const { return !carrier_ && parameter_ == '*' && group_ == 'g'; }

  void follow_rows(TranslatedText& text) {
    const auto [form, inks, across_high, across, down_high, down, levels_high, levels] = rows_;
    const bool is_square = across_high == down_high && across == down;
    in_colour_ = form != 2 || inks != 1 || levels != 2 || !is_square;
    run_.close(text);
    text.put_integer(256 * across_high + across);
    text.put_line(" rgr");
  }

  // ---- Sequences

  // The letter that ends it says whether it is a symbol set or the number of a font.
  void write_font_choice(uint8_t terminator, TranslatedText& text) const {
    const int letter = is_ascii_capital(terminator) ? terminator + 32 : terminator;
    choose_font(std::min<int64_t>(number_.whole, 65535), letter, parameter_ == '(', text);
  }
  static void choose_font(int64_t number, int letter, bool is_primary, TranslatedText& text) {
    text.put_integer(number + 65536 * letter);
    text.put_line(is_primary ? " pfid" : " sfid");
  }

  // Those that a macro sets end with its definition.
  void follow_units(uint8_t terminator) {
    const uint32_t value = number_.count();
    if (group_ == 'u' && terminator == 'D' && value != 0) units_ = value;
    if (group_ != 'f' || terminator != 'X') return;
    if (value == 0) units_outside_ = units_;
    if (value == 1 && units_outside_ != 0) units_ = std::exchange(units_outside_, 0);
  }

  void write_command(uint8_t terminator, TranslatedText& text) {
    run_.close(text);
    if (parameter_ == '%') return change_language(terminator, text);
    if (plotting_) return;
    if (group_ == kNoGroup && (parameter_ == '(' || parameter_ == ')')) {
      return write_font_choice(terminator, text);
    }
    if (parameter_ == '&') follow_units(terminator);
    if (parameter_ == '&' && group_ == 't' && terminator == 'P') {
      in_utf8_ = number_.whole == 83 || number_.whole == 1008;
    }
    if (parameter_ == '&' && group_ == 'f') note_macro(terminator);
    if (parameter_ != '&' && !in_macro()) note_font_or_pattern(terminator);
    const Command* command = find_command(parameter_, group_, terminator);
    if (parameter_ == '*' && group_ == 'r' && terminator == 'U') {
      in_colour_ = std::abs(number_.integer()) > 1;
      black_ = number_.integer() < 0 ? 7 : 0;
    } else if (parameter_ == '*' && group_ == 'v' && terminator >= 'A' && terminator <= 'C') {
      has_light_ |= number_.integer() != 0;
    } else if (parameter_ == '*' && group_ == 'v' && terminator == 'I') {
      if (!std::exchange(has_light_, false)) black_ = number_.integer();
    } else if (parameter_ == '*' && group_ == 'v' && terminator == 'S') {
      look_for_colour(text);
    } else if (in_colour_ && parameter_ == '*' && group_ == 'b' && terminator == 'W') {
      leave_out_picture(text);
      return begin_data(nullptr, text);
    }
    has_marks_ |= parameter_ == '*' &&
                  ((group_ == 'b' && terminator == 'W') || (group_ == 'c' && terminator == 'P'));
    has_marks_ |= parameter_ == '&' && group_ == 'p' && terminator == 'X';  // text that holds codes
    if (counts_data(command, parameter_, group_, terminator)) {
      begin_data(command, text);
    } else if (command) {
      number_.write(text, command->in_units ? kUsualUnits / units_ : 1);
      text.put(' ');
      if (command->value == Value::may_be_relative && number_.has_sign) text.put('R');
      text.put_line(command->name);
    }
  }

  // A small letter goes on with the next command of the same group.
  bool take_terminator(uint8_t byte, TranslatedText& text) {
    const bool goes_on = byte >= '`' && byte <= 'z';
    if (!goes_on && (byte < '@' || byte > 'Z')) return false;
    state_ = goes_on ? State::value_start : State::text;
    write_command(goes_on ? static_cast<uint8_t>(byte - 32) : byte, text);
    number_ = {};
    return true;
  }

  void take_escape(uint8_t byte, TranslatedText& text) {
    state_ = State::text;
    if (byte >= '!' && byte <= '/') {
      parameter_ = byte;
      group_ = kNoGroup;
      number_ = {};
      state_ = byte == '%' ? State::value_start : State::group;
    } else if (byte < '0' || byte > '~') {
      warn("bad parameterized character", text);
    } else {
      if (byte == 'E') return reset(text);
      if (const char* name = two_character_name(byte); name && !plotting_) write_name(name, text);
    }
  }

  void take_group(uint8_t byte, TranslatedText& text) {
    if (byte < '\'' || byte > '~') return warn("bad group character", text);
    state_ = State::value_start;
    // Without a group the value comes at once, and a zero may be left out.
    if (is_ascii_digit(byte) || is_ascii_capital(byte)) return take_value_start(byte, text);
    group_ = byte;
  }

  void take_value_start(uint8_t byte, TranslatedText& text) {
    if (byte == ' ') return;  // some programs pad their numbers
    state_ = State::whole_digits;
    if (is_ascii_digit(byte)) {
      number_.add_digit(byte);
    } else if (byte == '+' || byte == '-') {
      number_.has_sign = true;
      number_.negative = byte == '-';
    } else if (byte == '.') {
      state_ = State::decimals;
    } else if (!take_terminator(byte, text)) {
      run_.close(text);
      state_ = State::text;
    }
  }

  void take_sequence(uint8_t byte, TranslatedText& text) {
    // One that breaks off takes nothing from the next.
    if (byte == kEscapeCode && state_ >= State::group) {
      state_ = State::escape;
      return;
    }
    switch (state_) {
      case State::escape:
        return take_escape(byte, text);
      case State::group:
        return take_group(byte, text);
      case State::value_start:
        return take_value_start(byte, text);
      case State::whole_digits:
        if (is_ascii_digit(byte)) return number_.add_digit(byte);
        if (byte == '.') {
          state_ = State::decimals;
        } else if (!take_terminator(byte, text)) {
          warn("invalid value field (not '.' or terminating char)", text);
        }
        return;
      case State::decimals:
        if (is_ascii_digit(byte)) return number_.add_decimal(byte);
        if (take_terminator(byte, text)) return;
        return warn("invalid frac field (not '.' or terminating char)", text);
      case State::job_line_start:
        return take_job_prefix(byte, text);
      default:
        if (byte == '\n') expect_job_line();
        if (byte == kEscapeCode) state_ = State::escape;
    }
  }

  bool has_begun_ = false;
  PrinterBytes again_ = {};
  bool is_loading_ = false;
  int64_t character_ = 0;

  State state_ = State::job_line_start;
  TextRun run_;
  bool plotting_ = false;       // within HP-GL/2, which is passed over
  char last_letter_ = 0;        // there
  bool lacks_drawing_ = false;  // and has said so
  bool in_colour_ = false;      // as pictures are, which are passed over, too
  bool lacks_picture_ = false;
  bool has_marks_ = false;  // text, rules or other pictures
  int64_t black_ = 0;       // in the palette
  bool has_light_ = false;  // the colour that comes into it next
  bool lacks_colours_ = false;
  bool in_utf8_ = false;   // as business systems send their text, which is read byte by byte
  bool has_utf8_ = false;  // and has said so
  std::string_view prefix_ = kJobPrefix;
  size_t matched_ = 0;          // of its letters
  double units_ = kUsualUnits;  // of measure, an inch
  double units_outside_ = 0;    // of a macro that is being defined, else 0

  uint8_t parameter_ = 0, group_ = 0;
  Number number_;
  const Command* carrier_ = nullptr;  // of the data
  uint32_t left_ = 0, copied_ = 0;    // of their bytes
  State after_data_ = State::text;
  std::array<uint8_t, 8> rows_ = {};  // as they are described
};

}  // namespace
}  // namespace pcl

constinit device_type pcl_device_type = EmulatorDevice<pcl::Pcl>::type(1002);

}  // namespace rip
