// Messages for the operator.
#include "core/devices/monitor_output.h"

#include <cstdarg>
#include <string>

#include "core/devices/files/file_lists.h"
#include "core/interp/format.h"

namespace rip {

void monitor_write_string(std::string_view text) {
  file_record* file = current_standard_file(2);
  if (file && file_write(file, text)) static_cast<void>(file->methods->flush_buffer(file));
}

void monitor_printf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  monitor_write_string(format_vtext(format, arguments));
  va_end(arguments);
}

}  // namespace rip
