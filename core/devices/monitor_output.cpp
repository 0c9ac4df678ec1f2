// Messages for the operator.
#include "core/devices/monitor_output.h"

#include <cstdarg>
#include <cstdio>
#include <string>

#include "core/devices/file_lists.h"

namespace rip {

void monitor_write_string(std::string_view text) {
  file_record* file = current_standard_file(2);
  if (file && file_write(file, text)) static_cast<void>(file->methods->flush_buffer(file));
}

void monitor_printf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  va_list again;
  va_copy(again, arguments);
  int length = std::vsnprintf(nullptr, 0, format, arguments);
  va_end(arguments);
  std::string text(static_cast<size_t>(std::max(length, 0)) + 1, '\0');
  std::vsnprintf(text.data(), text.size(), format, again);
  va_end(again);
  text.pop_back();
  monitor_write_string(text);
}

}  // namespace rip
