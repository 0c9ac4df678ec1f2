// Text for the operator.
#include "app/shell/monitor.h"

#include "app/shell/jobs/running_job.h"
#include "app/shell/operator_side.h"
#include "app/shell/preferences.h"
#include "core/devices/builtin_devices.h"
#include "framework/messages.h"
#include "platform/files.h"
#include "platform/standard_output.h"
#include "remote/hooks/hooks.h"

namespace rip {

OperatorSide operator_side;

namespace {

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
  auto write = [](std::string_view part) {
    monitor_device_type.write_file(nullptr, 0, reinterpret_cast<const uint8_t*>(part.data()),
                                   static_cast<int32_t>(part.size()));
  };
  // Jobs often print without a line end, and programs read the log by its lines.
  if (ends_within_line) write("\n");
  write(text);
}

void MonitorText(std::string_view text) {
  std::string silent(text);
  bool bell = std::erase(silent, '\a') > 0;
  remote_monitor_text(silent, IsJobRunning() ? CurrentJobNumber() : -1);
  if (bell) tell_operator(operator_side.beep);
  const std::string shown = translated(silent);
  if (shown.empty()) return;
  ends_within_line = !shown.ends_with('\n');
  write_log(shown);
  copy_file.append(shown);
  if (operator_side.show_monitor_text) return operator_side.show_monitor_text(shown);
  platform::say(shown);
}

void StartLog(const std::string& path) {
  log_file = {path};
}

void SetMonitorCopy(const std::string& path) {
  copy_file = {path};
  if (!path.empty() && copy_file.size() < 0) gui_monitor_printf("Can't write to %s\n", path);
}

}  // namespace rip
