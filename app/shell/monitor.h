// Text for the operator. It goes to LOGFILE, to remote clients, and to the monitor window or, where
// there is none, to standard output.
#pragma once

#include <string>
#include <string_view>

#include "framework/format.h"

namespace rip {

// A message from its template, still to be translated.
template <typename... Arguments>
std::string message_text(std::string_view format, const Arguments&... arguments) {
  return FwFormat(FormatMode::translate, format, arguments...);
}
// As the operator reads it.
std::string translated(std::string_view text);

// Through the monitor device, so that its observers get it too.
void gui_monitor_puts(std::string_view text);
template <typename... Arguments>
void gui_monitor_printf(std::string_view format, const Arguments&... arguments) {
  gui_monitor_puts(message_text(format, arguments...));
}

// What the monitor device does with a text.
void MonitorText(std::string_view text);

// While there is one, texts are added to it and not shown.
extern std::string* text_set_aside;

// The log belongs to the program that has the data folder's lock; until then it is not written.
void StartLog(const std::string& path);
// From now on no power cut takes what the log says.
void SyncLog();
// All monitor text is added to this file as well.
void SetMonitorCopy(const std::string& path);

}  // namespace rip
