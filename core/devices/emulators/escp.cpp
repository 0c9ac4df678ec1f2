// ESC/P, the language of dot-matrix printers, as calls: text becomes strings, and a command its
// parameters, its data in hexadecimal and a name.
#include <utility>

#include "core/devices/emulators/emulator_device.h"
#include "core/devices/emulators/emulators.h"
#include "core/devices/emulators/escp_commands.h"

namespace rip {
namespace escp {
namespace {

constexpr CommandIndex kControlIndex = by_code(kControlCodes);
constexpr CommandIndex kEscapeIndex = by_code(kEscapeCommands);
constexpr CommandIndex kCountedIndex = by_code(kCountedCommands);
constexpr CommandIndex kKanjiIndex = by_code(kKanjiCommands);

struct ImageMode {
  uint32_t number;
  int across, down;  // dots an inch
  int pins;

  uint32_t column_bytes() const { return static_cast<uint32_t>(pins + 7) / 8; }
};

constexpr ImageMode kImageModes[] = {
    {0, 60, 60, 8},     {1, 120, 60, 8},    {2, 120, 60, 8},    {3, 240, 60, 8},
    {4, 80, 60, 8},     {5, 72, 60, 8},     {6, 90, 60, 8},     {7, 144, 60, 8},
    {32, 60, 180, 24},  {33, 120, 180, 24}, {38, 90, 180, 24},  {39, 180, 180, 24},
    {40, 360, 180, 24}, {64, 60, 60, 48},   {65, 120, 120, 48}, {70, 90, 180, 48},
    {71, 180, 360, 48}, {72, 360, 360, 48}, {73, 360, 360, 48},
};

ImageMode image_mode(uint32_t number) {
  const ImageMode* known = std::ranges::find(kImageModes, number, &ImageMode::number);
  if (known != std::end(kImageModes)) return *known;
  if (number < 32) return {number, 60, 60, 8};
  return number < 64 ? ImageMode{number, 60, 180, 24} : ImageMode{number, 60, 360, 48};
}

ImageMode nine_pin_mode(uint32_t number) {
  return {number, number < 8 ? kImageModes[number].across : 60, 72, 9};
}

class Escp {
 public:
  static constexpr std::string_view kGoesOnIn = "";
  static constexpr std::string_view kProlog =
      "%!\n%%BeginProcSet: EPSON Emulator 2.0 0\n\n"
      "/TsnEPSON /ProcSet findresource begin\nBEGIN\n\n";
  static constexpr std::string_view kEnd = "\nEND\n";
  static constexpr int32_t kHandle = 11;
  static constexpr bool kTakesInstall = true;

  bool translate(PrinterBytes& input, TranslatedText& text) {
    while (!input.empty() && !text.full()) {
      if (state_ == State::text) {
        take_text(*input.next++, text);
      } else if (state_ == State::dots) {
        copy_dots(input, text);
      } else if (state_ == State::passing) {
        left_ -= static_cast<uint32_t>(input.skip(left_));
        if (left_ == 0) end_passing();
      } else if (state_ == State::refused) {
        input.next = input.end;
      } else {
        take_command(*input.next++, text);
      }
    }
    return true;
  }

  uint32_t left_in_command() const {
    switch (state_) {
      case State::text:
      case State::job_line_start:
        return 0;
      case State::refused:
        return UINT32_MAX;
      case State::passing:
      case State::print_data:
      case State::dots:
      case State::nine_pin_dots:
        return left_ + packed_left_;
      case State::run_counter:
      case State::repeated_byte:
        return 1 + packed_left_;
      default:
        return 2;  // any byte may be a parameter, but none has a letter right behind it
    }
  }

  bool finish(TranslatedText& text) {
    run_.close(text);
    if (state_ == State::tab_stops) text.put("] ");
    if (state_ == State::print_data) text.put(") ");
    if (state_ >= State::dots) text.put(">\n");
    return state_ < State::page_length;
  }

 private:
  enum class State : uint8_t {
    text,
    job_line_start,  // where a driver's line may begin that is for the printer's port
    job_line,
    escape,
    counted,
    kanji,
    // From here on a command has begun,
    page_length,  // behind ESC "C"
    parameters,
    unknown_count,
    mode_count,
    mode_name,
    remote_command,
    refused,
    passing,
    character_size,
    tab_stops,
    print_data,
    // and from here on a hexadecimal string.
    dots,
    nine_pin_dots,
    run_counter,
    repeated_byte,
  };

  static constexpr std::string_view kImageLetters = "KLYZ";
  static constexpr std::string_view kRemoteMode{"\0REMOTE", 7};
  static constexpr uint8_t kPortControl = 1;
  static constexpr uint32_t kLastColour = 6, kMostTabStops = 255, kKanjiCharacterBytes = 72;

  void take_text(uint8_t byte, TranslatedText& text) {
    const uint8_t low = byte & 127;
    const bool has_upper_controls = upper_controls_ || !(mask_ & 128);
    const bool is_letter = byte >= 128 && low < ' ' && !has_upper_controls;  // German umlauts are
    if ((low >= ' ' && low != 127) || is_letter) return run_.add((byte & mask_) | top_bit_, text);
    if (has_upper_controls) byte = low;
    if (byte == kEscapeCode) {
      state_ = State::escape;
    } else if (byte == kFs) {
      state_ = State::kanji;
    } else {
      run_.close(text);
      if (kControlIndex[byte]) text.put_line(kControlIndex[byte]->name);
    }
  }

  void begin_command(const Command* command, TranslatedText& text, bool counted = false) {
    run_.close(text);
    command_ = command;
    counted_ = counted;
    parameter_ = received_ = 0;
    values_ = {};
    if (!command) {
      state_ = counted ? State::unknown_count : State::text;
    } else if (command->sizes[0]) {
      state_ = State::parameters;
    } else {
      act(text);
    }
  }

  // Newer printers have longer forms of some commands.
  void end_command(TranslatedText& text) {
    text.put_line(command_->name);
    uint32_t used = 0;
    for (size_t i = 1; counted_ && command_->sizes[i]; ++i) used += parameter_size(i);
    pass(counted_ && values_[0] > used ? values_[0] - used : 0);
  }

  uint32_t parameter_size(size_t index) const {
    return static_cast<uint32_t>(command_->sizes[index] - '0');
  }

  void take_parameter(uint8_t byte, TranslatedText& text) {
    values_[parameter_] |= uint32_t{byte} << (8 * received_);
    if (++received_ < parameter_size(parameter_)) return;
    text.put_integer(values_[parameter_]);
    text.put(' ');
    received_ = 0;
    if (!command_->sizes[++parameter_]) act(text);
  }

  // ---- What only ink printers know

  // Of data in a form that nobody here can tell the end of, every byte would print as text.
  void refuse(TranslatedText& text) {
    text.complain("%%%%[ This form of ESC/P can't be printed by this RIP: send PostScript ]%%%%\n");
    state_ = State::refused;
  }

  void begin_mode_name() {
    left_ = values_[0];
    received_ = 0;
    state_ = left_ > 0 ? State::mode_name : State::text;
  }

  // In the remote mode a driver sets up the printer. Other modes are languages of their own.
  void take_mode_name(uint8_t byte, TranslatedText& text) {
    if (received_ < kRemoteMode.size() && byte != static_cast<uint8_t>(kRemoteMode[received_]))
      return refuse(text);
    if (++received_ == left_) begin_remote_command();
  }

  void begin_remote_command() {
    values_ = {};
    received_ = 0;
    state_ = State::remote_command;
  }

  // Two letters, and the count of the data behind it. One with ESC for a letter is the last.
  void take_remote_command(uint8_t byte, TranslatedText& text) {
    is_remote_ = values_[0] != kEscapeCode;
    if (received_ == 1 && !is_remote_ && byte != 0) return take_escape(byte, text);
    values_[received_ / 2] |= uint32_t{byte} << (8 * (received_ % 2));
    if (++received_ == 4) pass(values_[1]);
  }

  // ---- What is passed over

  void pass(uint32_t count) {
    left_ = count;
    state_ = State::passing;
    if (count == 0) end_passing();
  }

  void end_passing() {
    if (is_remote_) return begin_remote_command();
    received_ = 0;
    state_ = characters_left_ > 0 ? State::character_size : State::text;
  }

  // Each character has three bytes, of which the second counts its columns of three bytes.
  void pass_characters(TranslatedText& text) {
    text.put_line(command_->name);
    characters_left_ = values_[2] > values_[1] ? values_[2] - values_[1] : 0;
    pass(3 * values_[4]);
  }

  void take_character_size(uint8_t byte) {
    if (++received_ < 2) return;
    --characters_left_;
    pass(1 + 3 * uint32_t{byte});
  }

  // ---- Dots

  void begin_dots(State state, uint32_t count, TranslatedText& text) {
    text.put('<');
    in_string_ = 0;
    left_ = count;
    state_ = state;
    if (count == 0) end_dots(text);
  }

  // Of `left_` bytes that stand as they are, or of a run.
  void end_dots(TranslatedText& text) {
    state_ = State::run_counter;
    if (packed_left_ > 0) return;
    text.put(">\n");
    end_command(text);
  }

  // Data that one string cannot hold go on in the next.
  size_t room_in_string(TranslatedText& text) {
    if (in_string_ == TranslatedText::kLongestString) {
      text.put(">\n<");
      in_string_ = 0;
    }
    return TranslatedText::kLongestString - in_string_;
  }

  void put_dots(uint8_t byte, TranslatedText& text) {
    room_in_string(text);
    text.put_hex(byte);
    ++in_string_;
  }

  void copy_dots(PrinterBytes& input, TranslatedText& text) {
    const uint8_t* first = input.next;
    const size_t count = input.skip(std::min({size_t{left_}, room_in_string(text), size_t{192}}));
    text.put_hex(first, count);
    in_string_ += static_cast<uint32_t>(count);
    left_ -= static_cast<uint32_t>(count);
    if (left_ == 0) end_dots(text);
  }

  void begin_image(const ImageMode& mode, uint32_t columns, TranslatedText& text) {
    text.put_real(columns * 72.0 / mode.across);
    text.put(' ');
    text.put_real(mode.pins * 72.0 / mode.down);
    text.put(' ');
    text.put_integer(8 * mode.column_bytes());
    text.put(' ');
    text.put_integer(columns);
    text.put('\n');
    begin_dots(mode.pins == 9 ? State::nine_pin_dots : State::dots, columns * mode.column_bytes(),
               text);
  }

  void begin_raster(uint32_t compression, uint32_t size, TranslatedText& text) {
    if (compression > 1) return refuse(text);
    packed_left_ = compression == 1 ? size : 0;
    begin_dots(State::dots, compression == 0 ? size : 0, text);
  }

  // Rows of finer dots come interleaved, and those of several sizes or light inks mean tints: as
  // they stand they would make another picture.
  void begin_ink_raster(TranslatedText& text) {
    const bool is_plain = !has_fine_dots_ && values_[0] <= kLastColour && values_[2] == 1;
    if (!is_plain) return refuse(text);
    begin_raster(values_[1], values_[3] * values_[4], text);
  }

  // Runs stay as they are, but for the longest: to RunLengthDecode its counter is the end.
  void take_run_counter(uint8_t counter, TranslatedText& text) {
    left_ = counter < 128 ? counter + 1u : 257u - counter;
    packed_left_ -= std::min(left_, packed_left_);
    put_dots(counter == 128 ? 129 : counter, text);
    state_ = counter < 128 ? State::dots : State::repeated_byte;
  }

  void take_repeated_byte(uint8_t byte, TranslatedText& text) {
    put_dots(byte, text);
    if (left_ > 128) {
      put_dots(0, text);
      put_dots(byte, text);
    }
    end_dots(text);
  }

  // ---- Lists and counted text

  void take_tab_stop(uint8_t byte, TranslatedText& text) {
    if (byte != 0 && left_ == 0) return;
    --left_;
    text.put_integer(byte);
    text.put(' ');
    if (byte != 0) return;
    text.put("] ");
    end_command(text);
  }

  void end_print_data(TranslatedText& text) {
    text.put(") ");
    counted_ = false;
    end_command(text);
  }

  // ----

  void change_settings() {
    const auto filter_text = [this](uint8_t mask, uint8_t top_bit) {
      mask_ = mask;
      top_bit_ = top_bit;
    };
    switch (command_->action) {
      case Action::assign_mode:
        if (size_t i = kImageLetters.find(static_cast<char>(values_[0])); i < modes_.size()) {
          modes_[i] = values_[1];
        }
        break;
      case Action::clear_top_bit:
        return filter_text(127, 0);
      case Action::set_top_bit:
        return filter_text(255, 128);
      case Action::keep_top_bit:
        return filter_text(255, 0);
      case Action::upper_controls:
      case Action::no_upper_controls:
        upper_controls_ = command_->action == Action::upper_controls;
        break;
      case Action::graphics_mode:
        in_graphics_ = true;
        break;
      case Action::units:
        has_fine_dots_ |= values_[0] > 1;  // each direction has its own
        break;
      case Action::initialize:
        in_graphics_ = has_fine_dots_ = false;
        upper_controls_ = false;
        modes_ = {0, 1, 2, 3};
        return filter_text(255, 0);
      default:
        break;
    }
  }

  void act(TranslatedText& text) {
    switch (command_->action) {
      case Action::bit_image:
        return begin_image(image_mode(values_[0]), values_[1], text);
      case Action::fixed_image: {
        const uint32_t mode = modes_[kImageLetters.find(static_cast<char>(command_->code))];
        return begin_image(image_mode(mode), values_[0], text);
      }
      case Action::nine_pin_image:
        return begin_image(nine_pin_mode(values_[0]), values_[1], text);
      case Action::raster:
        return begin_raster(values_[0], values_[3] * ((values_[4] + 7) / 8), text);
      case Action::ink_raster:
        return begin_ink_raster(text);
      case Action::tab_stops:
        text.put("[ ");
        left_ = kMostTabStops;
        state_ = State::tab_stops;
        return;
      case Action::print_data:
        text.put('(');
        left_ = values_[0];
        state_ = State::print_data;
        if (left_ == 0) end_print_data(text);
        return;
      case Action::characters:
        return pass_characters(text);
      case Action::kanji_character:
        text.put_line(command_->name);
        return pass(kKanjiCharacterBytes);
      default:
        change_settings();
        end_command(text);
    }
  }

  void take_escape(uint8_t byte, TranslatedText& text) {
    if (byte == kPortControl) {
      state_ = State::job_line_start;
    } else if (byte == '(') {
      state_ = State::counted;
    } else if (byte == 'C') {
      state_ = State::page_length;
    } else {
      const Command* command = in_graphics_ && byte == 'i' ? &kInkRaster : kEscapeIndex[byte];
      if (in_graphics_ && !command && byte > ' ') return refuse(text);
      begin_command(command, text);
    }
  }

  void take_job_line_start(uint8_t byte, TranslatedText& text) {
    state_ = byte == '@' ? State::job_line : State::text;
    if (state_ == State::text) take_text(byte, text);
  }

  void take_counted(uint8_t byte, TranslatedText& text) {
    begin_command(kCountedIndex[byte], text, byte != 0);
    if (byte == 'D') has_fine_dots_ = true;
    if (byte == 'R') state_ = State::mode_count;
    if (byte == 'B' && !std::exchange(lacks_bar_codes_, true))
      text.complain("%%%%[ Warning: The page lacks its bar codes: send PostScript ]%%%%\n");
  }

  void take_command(uint8_t byte, TranslatedText& text) {
    switch (state_) {
      case State::escape:
        return take_escape(byte, text);
      case State::job_line_start:
        return take_job_line_start(byte, text);
      case State::job_line:
        if (byte == '\n') state_ = State::job_line_start;
        if (byte == kEscapeCode) state_ = State::escape;
        return;
      case State::counted:
        return take_counted(byte, text);
      case State::kanji:
        return begin_command(kKanjiIndex[byte], text);
      case State::page_length:
        if (byte == 0) return begin_command(kCountedIndex[0], text);
        begin_command(kEscapeIndex['C'], text);
        return take_parameter(byte, text);
      case State::parameters:
        return take_parameter(byte, text);
      case State::unknown_count:
        values_[0] |= uint32_t{byte} << (8 * received_);
        if (++received_ == 2) pass(values_[0]);
        return;
      case State::mode_count:
        values_[0] |= uint32_t{byte} << (8 * received_);
        if (++received_ == 2) begin_mode_name();
        return;
      case State::mode_name:
        return take_mode_name(byte, text);
      case State::remote_command:
        return take_remote_command(byte, text);
      case State::character_size:
        return take_character_size(byte);
      case State::tab_stops:
        return take_tab_stop(byte, text);
      case State::print_data:
        text.put_escaped(byte);
        if (--left_ == 0) end_print_data(text);
        return;
      case State::nine_pin_dots:
        put_dots(left_ % 2 == 0 ? byte : byte & 128, text);
        if (--left_ == 0) end_dots(text);
        return;
      case State::run_counter:
        return take_run_counter(byte, text);
      default:
        return take_repeated_byte(byte, text);
    }
  }

  State state_ = State::text;
  TextRun run_;
  uint8_t mask_ = 255, top_bit_ = 0;              // for text alone
  bool upper_controls_ = false;                   // 128 to 159 are control codes too
  std::array<uint32_t, 4> modes_ = {0, 1, 2, 3};  // of kImageLetters

  bool in_graphics_ = false;
  bool has_fine_dots_ = false;
  bool is_remote_ = false;        // the data that are passed over are a remote command's
  bool lacks_bar_codes_ = false;  // and has said so

  const Command* command_ = nullptr;
  bool counted_ = false;
  std::array<uint32_t, 6> values_ = {};
  uint32_t parameter_ = 0;        // which is being read
  uint32_t received_ = 0;         // of its bytes
  uint32_t left_ = 0;             // bytes to copy or to pass over
  uint32_t packed_left_ = 0;      // bytes of a raster that no run has stood for yet
  uint32_t in_string_ = 0;        // bytes
  uint32_t characters_left_ = 0;  // whose size is still to come
};

}  // namespace
}  // namespace escp

constinit device_type escp_device_type = EmulatorDevice<escp::Escp>::type(1001);

}  // namespace rip
