// HP-GL, the language of plotters, as calls: the parameters first, then the two letters.
#include "core/devices/emulators/emulator_device.h"
#include "core/devices/emulators/emulators.h"
#include "core/devices/emulators/hpgl_polyline.h"
#include "core/devices/emulators/passed_pcl.h"

namespace rip {
namespace {

// Turns the bytes of a plot into PostScript, with state_ telling what the next byte belongs to.
// Parameters go out as they arrive and the letters follow once the command ends, so "PU10,20;"
// becomes "10 20 PU". Whatever is known of the current command stays in fields between calls of
// translate(), so the input may break off at any byte. The points of PE go to polyline_, and PCL
// between the lines goes to pcl_ until that hands the plot back. finish() completes what is still
// open, or returns false where the plot stops short.
constexpr uint8_t kEndOfText = 3, kEndOfTransmission = 4, kSubstitute = 26;

// Takes two letters and the zero behind them, so a literal of another length doesn't compile. The
// first letter is the high byte: "PU" is 80 << 8 | 85 = 20565, and command_ is built up in the
// same way.
constexpr uint16_t mnemonic(const char (&letters)[3]) {
  return static_cast<uint16_t>(letters[0] << 8 | letters[1]);
}

constexpr bool is_one_of(uint8_t byte, std::string_view set) {
  return set.find(static_cast<char>(byte)) != set.npos;
}

class Hpgl {
 public:
  static constexpr std::string_view kGoesOnIn = "";
  static constexpr std::string_view kProlog =
      "%!\n%%BeginProcSet: HPGL Emulator 2.0 0\n\n/TsnHPGL /ProcSet findresource begin\nBEGIN\n\n";
  static constexpr std::string_view kEnd = "END\n";
  static constexpr int32_t kHandle = 10;
  static constexpr bool kTakesInstall = false;

  bool translate(PrinterBytes& input, TranslatedText& text) {
    while (!input.empty() && !text.full()) {
      const uint8_t byte = *input.next++;
      // Parameters are taken here because translate_hpgl_command has no case for them: its default
      // would read them as part of an instruction to the device.
      if (state_ == State::parameters) {
        copy_parameter(byte, text);
      } else if (!translate_hpgl_command(byte, text)) {
        return false;
      }
    }
    return true;
  }

  // Only PCL data have a known length; within other unfinished parts the answer is UINT32_MAX.
  // Bare parameters count as being between commands, since a command may end behind any of them,
  // but an open quote doesn't.
  uint32_t left_in_command() const {
    if (state_ == State::other_language) return pcl_.data_left();
    const bool is_between = state_ == State::between_commands || state_ == State::to_escape ||
                            (state_ == State::parameters && !in_quotes_);
    return is_between ? 0 : UINT32_MAX;
  }

  bool finish(TranslatedText& text) {
    switch (state_) {
      case State::second_letter:
        return refuse_command(kFileEnd, text);
      case State::label:
        // Closes the string, so that the parentheses balance, though the label hasn't met its
        // terminator.
        text.put(") ");
        return false;
      case State::symbol:
      case State::parameters:
        if (in_quotes_ || lacks_number()) return false;
        write_mnemonic(text);
        return true;
      case State::terminator:
        write_mnemonic(text);
        return true;
      case State::encoded:
        polyline_.write(text);
        return true;
      case State::to_escape:
      case State::to_colon:
      case State::to_semicolon:
        write_control(text);
        return true;
      case State::other_language:
        return !pcl_.in_command();
      default:
        return true;
    }
  }

 private:
  enum class State : uint8_t {
    between_commands,
    second_letter,
    parameters,
    label,
    symbol,
    terminator,
    encoded,
    escape,
    other_language,
    device_control,
    switched_on,  // the byte behind the instruction that switches the plotter on
    to_escape,
    to_colon,
    to_semicolon,
  };

  // More digits make no difference to a plotter, and too many are no number to the scanner.
  static constexpr uint32_t kMostWholeDigits = 10, kLongestNumber = 40;
  // All of them lie on the operand stack. Points and curves both come out even.
  static constexpr uint32_t kMostNumbers = 30000;

  void write_mnemonic(TranslatedText& text) const {
    text.put(' ');
    text.put(static_cast<char>(command_ >> 8));
    text.put(static_cast<char>(command_));
    text.put('\n');
  }

  // Programs draw pen by pen, so a plot that has lost its end may look whole.
  bool lacks_number() const {
    const bool takes_points = command_ == mnemonic("PU") || command_ == mnemonic("PD") ||
                              command_ == mnemonic("PA") || command_ == mnemonic("PR");
    // "PD10,20,30" holds three numbers, so the last x has no y. Splitting a long list leaves this
    // test intact, because kMostNumbers is even.
    return behind_comma_ || (takes_points && numbers_ % 2 != 0);
  }

  void write_control(TranslatedText& text) {
    text.put('c');
    text.put(control_);
    text.put('\n');
    state_ = State::between_commands;
  }

  bool refuse_command(int second, TranslatedText& text) const {
    text.complain("get_command: %d/%d\n", int{command_}, second);
    return false;
  }

  void look_for_command(uint8_t byte, TranslatedText& text) {
    state_ = State::between_commands;
    if (is_ascii_capital(byte)) {
      command_ = byte;
      state_ = State::second_letter;
    } else if (byte == kEscapeCode) {
      state_ = State::escape;
    } else if (byte == kEndOfTransmission || byte == kSubstitute) {
      // 4 becomes 'd' and 26 becomes 'z', which go out as "cd" and "cz".
      control_ = static_cast<char>(byte + 96);
      write_control(text);
    }
  }

  void begin_command(TranslatedText& text) {
    state_ = State::parameters;
    length_ = numbers_ = 0;
    behind_comma_ = in_quotes_ = false;
    switch (command_) {
      case mnemonic("LB"):
        text.put('(');
        state_ = State::label;
        break;
      case mnemonic("SM"):
        state_ = State::symbol;
        break;
      case mnemonic("DT"):
        state_ = State::terminator;
        break;
      case mnemonic("PE"):
        state_ = State::encoded;
        polyline_.begin();
        break;
      case mnemonic("DF"):
      case mnemonic("IN"):
        // A terminator that DT has chosen lasts only until one of these two commands.
        terminator_ = kEndOfText;
        break;
    }
  }

  // Picks the state that knows how the instruction ends. A letter in none of the sets writes
  // nothing, and the plot goes on with the next byte.
  void begin_device_control(uint8_t byte) {
    control_ = static_cast<char>(byte);
    if (is_one_of(byte, "(Y")) {
      control_ = 'Y';
      state_ = State::switched_on;
    } else if (is_one_of(byte, ")Z")) {
      control_ = 'Z';
      state_ = State::to_escape;
    } else if (is_one_of(byte, "@HIMN")) {
      state_ = State::to_colon;
    } else {
      state_ = is_one_of(byte, "BEJKLOR") ? State::to_semicolon : State::between_commands;
    }
  }

  void copy_label(uint8_t byte, TranslatedText& text) {
    if (byte == terminator_) {
      text.put(") ");
      // If the label's length were left here, copy_number would take a digit that follows for the
      // middle of a number and not count it.
      length_ = 0;
      state_ = State::parameters;
      return;
    }
    // A full string is closed and gets an LB of its own. The new string starts with the present
    // byte, hence the length of 1.
    if (length_++ == TranslatedText::kLongestString) {
      text.put(")  LB\n(");
      length_ = 1;
    }
    text.put_escaped(byte);
  }

  void copy_symbol(uint8_t byte, TranslatedText& text) {
    state_ = State::parameters;
    // SM without a symbol: the semicolon ends the command, and no string is written.
    if (byte == ';') return copy_parameter(byte, text);
    text.put('(');
    text.put_escaped(byte);
    text.put(") ");
  }

  // A list that is too long goes on as a command of its own.
  void begin_number(TranslatedText& text) {
    whole_digits_ = 0;
    fraction_ = false;
    // Number 30001 first sends off the 30000 before it with the same letters, then counts as the
    // first of a new list.
    if (numbers_++ < kMostNumbers) return;
    write_mnemonic(text);
    numbers_ = 1;
  }

  void copy_number(char character, TranslatedText& text) {
    if (length_ == 0) begin_number(text);
    if (character == '.') fraction_ = true;
    if (!fraction_ && is_ascii_digit(static_cast<uint8_t>(character))) {
      // Leading zeros are written only among the first ten characters, and at most ten digits
      // count before the point: 12345678901 goes out as 1234567890. Digits behind the point are
      // limited by kLongestNumber alone.
      if (character != '0' || whole_digits_ > 0) ++whole_digits_;
      const bool idle_zero = whole_digits_ == 0 && length_ >= kMostWholeDigits;
      if (idle_zero || whole_digits_ > kMostWholeDigits) return;
    }
    // length_ stays at the limit, so the characters dropped here don't begin another number.
    if (length_ == kLongestNumber) return;
    ++length_;
    text.put(character);
  }

  // The name of a plot, remarks, and what the plotter shows its operator.
  bool takes_strings() const {
    return command_ == mnemonic("BP") || command_ == mnemonic("CO") || command_ == mnemonic("MG");
  }

  void copy_parameter(uint8_t byte, TranslatedText& text) {
    if (byte == '"' && takes_strings()) {
      // A quote closes an open string, and opens one only as the first parameter or behind a
      // comma. Nothing of the string is written.
      in_quotes_ = !in_quotes_ && (numbers_ == 0 || behind_comma_);  // or it stands for inches
      return;
    }
    if (in_quotes_) return;
    // Blanks leave it as it is, so "PD10, " still waits for a number.
    if (byte > ' ') behind_comma_ = byte == ',';
    if (is_ascii_digit(byte) || byte == '.') return copy_number(static_cast<char>(byte), text);
    if (byte == ';' || byte == kEscapeCode || is_ascii_capital(byte)) {
      write_mnemonic(text);
      look_for_command(byte, text);
    } else if (byte == '-' || byte == '+') {
      // A sign begins a number even without a separator: "PD10-20;" gives "10 -20 PD".
      if (length_ != 0) text.put(' ');
      length_ = 0;
      copy_number(static_cast<char>(byte), text);
    } else if (byte == ',' || byte <= ' ' || byte >= 127) {
      text.put(' ');
      length_ = 0;
    } else {
      // Other printable bytes, such as small letters, leave a '!' in their place, joined to the
      // number they touch.
      copy_number('!', text);
    }
  }

  // The byte that ends an instruction to the device may be the first of what follows.
  void pass_device_control(uint8_t byte, TranslatedText& text) {
    const bool begins = byte == kEscapeCode || is_ascii_capital(byte);
    const bool ends = state_ == State::switched_on ||
                      (state_ == State::to_escape && byte == kEscapeCode) ||
                      (state_ == State::to_colon && byte == ':') ||
                      (state_ == State::to_semicolon && (byte == ';' || begins));
    if (!ends) return;
    // This must come before look_for_command, whose new state it would otherwise overwrite with
    // between_commands.
    write_control(text);
    if (begins) look_for_command(byte, text);
  }

  void pass_other_language(uint8_t byte, TranslatedText& text) {
    // True behind the command that returns to HP-GL, such as an escape followed by "%0B".
    if (pcl_.take(byte)) state_ = State::between_commands;
    if (lacks_picture_ || !pcl_.in_picture()) return;
    lacks_picture_ = true;
    text.complain("%%%%[ Warning: The plot lacks its pictures: send it as PostScript ]%%%%\n");
  }

  bool translate_hpgl_command(uint8_t byte, TranslatedText& text) {
    switch (state_) {
      case State::between_commands:
        look_for_command(byte, text);
        break;
      case State::second_letter:
        if (!is_ascii_capital(byte)) return refuse_command(byte, text);
        command_ = static_cast<uint16_t>(command_ << 8 | byte);
        begin_command(text);
        break;
      case State::label:
        copy_label(byte, text);
        break;
      case State::symbol:
        copy_symbol(byte, text);
        break;
      case State::terminator:
        terminator_ = byte == ';' ? kEndOfText : byte;  // which ends the command, as any
        state_ = State::parameters;
        break;
      case State::encoded:
        if (byte != ';') {
          polyline_.take(byte, text);
        } else {
          // The polyline writes the letters PE itself, along with its flags, so write_mnemonic
          // isn't called for this command.
          polyline_.write(text);
          state_ = State::between_commands;
        }
        break;
      case State::escape:
        if (byte == '.') {
          state_ = State::device_control;
        } else if (byte == '%' || byte == 'E') {
          state_ = State::other_language;
          pcl_.begin_command(byte);
        } else {
          // The escape is dropped, and the byte behind it may begin a command as usual.
          look_for_command(byte, text);
        }
        break;
      case State::other_language:
        pass_other_language(byte, text);
        break;
      case State::device_control:
        begin_device_control(byte);
        break;
      default:
        pass_device_control(byte, text);
    }
    return true;
  }

  State state_ = State::between_commands;
  uint16_t command_ = 0;  // its letters so far
  char control_ = 0;      // the letter of an instruction to the device
  // Outlives the labels it ends, so begin_command must not reset it for every command.
  uint8_t terminator_ = kEndOfText;
  uint32_t numbers_ = 0;       // of the command
  uint32_t length_ = 0;        // of the number or label that is being written
  uint32_t whole_digits_ = 0;  // of the number, without leading zeros
  bool fraction_ = false;
  bool behind_comma_ = false;
  bool in_quotes_ = false;
  EncodedPolyline polyline_;
  PassedPcl pcl_;
  bool lacks_picture_ = false;  // and the operator has been told
};

}  // namespace

// With constinit the device must be initialised at compile time, so it is ready before dynamic
// initialisers run.
constinit device_type hpgl_device_type = EmulatorDevice<Hpgl>::type(1000);

}  // namespace rip
