// Messages for the operator.
#include "core/devices/monitor_output.h"

#include <cstdarg>
#include <string>
#include <utility>

#include "core/devices/files/file_lists.h"
#include "core/interp/format.h"

namespace rip {

namespace {

// Filled by monitor_write_string while standard error is a filter, and emptied by
// monitor_write_waiting once the interpreter is between two objects.
std::string waiting;

void write_out(file_record* file, std::string_view text) {
  if (file_write(file, text)) static_cast<void>(file->methods->flush_buffer(file));
}

}  // namespace

// Messages come from anywhere, where no procedure behind a filter can run.
void monitor_write_string(std::string_view text) {
  file_record* file = current_standard_file(2);
  if (!file) return;
  if (!file->is_filter()) return write_out(file, text);
  waiting += text;
  call_attention();
}

void monitor_write_waiting() {
  if (waiting.empty()) return;
  // Taken out before it is written, because the procedure behind the filter may cause messages
  // itself. Those gather in the emptied string for a later call, and nothing is written twice.
  const std::string text = std::exchange(waiting, {});
  if (file_record* file = current_standard_file(2)) write_out(file, text);
}

bool monitor_is_waiting() {
  return !waiting.empty();
}

void monitor_printf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  monitor_write_string(format_vtext(format, arguments));
  va_end(arguments);
}

}  // namespace rip
