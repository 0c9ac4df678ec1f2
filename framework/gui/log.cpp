// Text on its way into a log.
#include "framework/gui/log.h"

#include "framework/gui/toolkit.h"

namespace rip {

void FxLogAppend(FxControlItem& log, std::string_view text) {
  std::string& waiting = log.shown.text;
  if (text.find('\a') != text.npos) FxBeep();
  for (const char c : text) {
    if (c != '\a') waiting += c;
  }
  if (waiting.size() > 2 * kFxLogSize) waiting.erase(0, waiting.size() - kFxLogSize);
  show_at_next_pump();
}

void FxLogClear(FxControlItem& log) {
  log.shown.text.clear();
  if (log.dialog->window) log.dialog->window->view->clear_log(log);
}

}  // namespace rip
