// Text for the operator.
#include "app/shell/monitor.h"

#include <algorithm>
#include <utility>

#include "app/shell/jobs/running_job.h"
#include "app/shell/operator_side.h"
#include "app/shell/preferences.h"
#include "core/devices/builtin_devices.h"
#include "framework/messages.h"
#include "framework/text.h"
#include "framework/text_pieces.h"
#include "platform/files.h"
#include "platform/standard_output.h"
#include "remote/hooks/hooks.h"

namespace rip {

OperatorSide operator_side;
std::string* text_set_aside = nullptr;

namespace {

// A power cut leaves zeros where text was being written, and programs take all behind them for no
// text.
void cut_off_zeros(const std::string& path) {
  using namespace platform;
  File file;
  int64_t size = 0;
  if (open_file(path, kRead | kWrite, file) != Error::none || file_size(file, size) != Error::none)
    return;
  const int64_t whole = size;
  for (std::string piece(4096, 0); size > 0;) {
    const int64_t at = (size - 1) / int64_t(piece.size()) * int64_t(piece.size());
    size_t got = 0;
    if (read_at(file, at, piece.data(), size_t(size - at), got) != Error::none) return;
    const size_t last = std::string_view(piece).substr(0, got).find_last_not_of('\0');
    size = last == piece.npos ? at : at + int64_t(last) + 1;
    if (last != piece.npos) break;
  }
  if (size < whole) static_cast<void>(set_file_size(file, size));
}

// A file that text is added to. When it can't be written, the text is shown all the same.
struct TextFile {
  std::string path;
  platform::File file = {};
  platform::FileInfo opened = {};

  // -1 when it can't be opened.
  int64_t size() {
    using platform::Error;
    int64_t bytes = -1;
    if (file.is_open() && !is_in_place()) file = {};
    const bool open = file.is_open() || reopen();
    return open && file_size(file, bytes) == Error::none ? bytes : -1;
  }
  void append(std::string_view text) {
    int64_t end = size();
    if (end >= 0) static_cast<void>(write_at(file, end, text.data(), text.size()));
  }

 private:
  bool reopen() {
    using namespace platform;
    if (!path.empty()) cut_off_zeros(path);
    return !path.empty() && open_file(path, kWrite | kCreate, file) == Error::none &&
           stat_path(path, opened) == Error::none;
  }
  // Whoever moves it or deletes it wants its space back, and a new one.
  bool is_in_place() const {
    platform::FileInfo now;
    return stat_path(path, now) == platform::Error::none && now.device == opened.device &&
           now.identity == opened.identity;
  }
};
TextFile log_file, copy_file;

bool ends_within_line = false;  // what the monitor has got so far
std::string begun_character;    // of which the rest is yet to come

// Programs that read the log take it for text, and some stop at anything else.
std::string readable(std::string_view printed) {
  const std::string bytes = std::exchange(begun_character, {}) + std::string(printed);
  const size_t whole = bytes.size() - unfinished_bytes(bytes);
  begun_character = bytes.substr(whole);
  std::string text;
  for (std::string_view rest = std::string_view(bytes).substr(0, whole); !rest.empty();) {
    const TextCharacter character = first_character(rest);
    const bool is_text = character.code != 0 && !(character.code & kInvalidCode);
    text += is_text ? rest.substr(0, character.length) : "?";
    rest.remove_prefix(std::max<size_t>(character.length, 1));
  }
  return text;
}

// A job that prints in an endless loop would fill the disk, and no other could run any more.
constexpr size_t kLongestPrint = 10'000'000;  // bytes
bool is_own_text = false;
struct {
  int32_t job = 0;
  size_t bytes = 0;
} printed;

bool has_printed_too_much(size_t bytes) {
  if (is_own_text || !IsJobRunning()) return false;
  if (printed.job != CurrentJobNumber()) printed = {CurrentJobNumber()};
  const bool is_first = printed.bytes <= kLongestPrint;
  printed.bytes += bytes;
  if (printed.bytes <= kLongestPrint) return false;
  if (is_first) gui_monitor_printf("The rest of what job %d prints is left out\n", printed.job);
  return true;
}

void write_log(std::string_view text) {
  int64_t limit = general_preferences.max_logfile_size;
  if (limit > 0 && log_file.size() > limit) {
    log_file.file = {};
    static_cast<void>(platform::replace_file(log_file.path, log_file.path + ".OLD"));
  }
  log_file.append(text);
}

}  // namespace

std::string translated(std::string_view text) {
  std::string shown;
  FwMessageTranslate(text, shown);
  return shown;
}

void gui_monitor_puts(std::string_view text) {
  const bool was_own_text = std::exchange(is_own_text, true);
  auto write = [](std::string_view part) {
    monitor_device_type.write_file(nullptr, 0, reinterpret_cast<const uint8_t*>(part.data()),
                                   static_cast<int32_t>(part.size()));
  };
  // Jobs often print without a line end, and programs read the log by its lines.
  if (ends_within_line) write("\n");
  write(text);
  is_own_text = was_own_text;
}

void MonitorText(std::string_view text) {
  if (text_set_aside) {
    text_set_aside->append(text);
    return;
  }
  if (has_printed_too_much(text.size())) return;
  std::string silent(text);
  bool bell = std::erase(silent, '\a') > 0;
  remote_monitor_text(silent, IsJobRunning() ? CurrentJobNumber() : -1);
  if (bell) tell_operator(operator_side.beep);
  const std::string shown = readable(translated(silent));
  if (shown.empty() && begun_character.empty()) return;
  ends_within_line = !shown.ends_with('\n') || !begun_character.empty();
  write_log(shown);
  copy_file.append(shown);
  if (operator_side.show_monitor_text) return operator_side.show_monitor_text(shown);
  platform::say(shown);
}

void SyncLog() {
  static_cast<void>(sync_file(log_file.file));
}

void StartLog(const std::string& path) {
  log_file = {path};
}

void SetMonitorCopy(const std::string& path) {
  copy_file = {path};
  if (!path.empty() && copy_file.size() < 0) gui_monitor_printf("Can't write to %s\n", path);
}

}  // namespace rip
