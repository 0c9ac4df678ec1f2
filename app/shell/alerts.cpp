// Warnings and questions.
#include "app/shell/alerts.h"

#include <utility>

#include "app/shell/operator_side.h"
#include "app/shell/preferences.h"

namespace rip {

int operator_unasked = 0;

namespace {

std::string* gathered_warnings = nullptr;

}  // namespace

void alert_text(std::string_view text) {
  if (!operator_side.show_alert || operator_unasked)
    return gui_monitor_puts(std::string(text) + "\n");
  if (!ui_preferences.disable_warnings) operator_side.show_alert(translated(text));
}

bool may_ask_operator() {
  return IsAttended() && !operator_unasked && !ui_preferences.disable_warnings;
}

bool ask_operator(std::string_view question, bool usual_answer) {
  if (!may_ask_operator()) return usual_answer;
  return operator_side.ask(translated(question), usual_answer);
}

void alert_from_framework(const std::string& text) {
  gathered_warnings ? void(*gathered_warnings += text) : alert_text(text);
}

std::string warnings_during(const std::function<void()>& work) {
  std::string warnings;
  std::string* outer = std::exchange(gathered_warnings, &warnings);
  work();
  gathered_warnings = outer;
  return warnings;
}

void beep_and_alert(std::string_view text) {
  tell_operator(operator_side.beep);
  alert_text(text);
}

void report_text(unsigned flags, std::string_view text) {
  bool alert_is_monitor = (flags & kToAlert) && !operator_side.show_alert;
  if ((flags & kToMonitor) && !alert_is_monitor) gui_monitor_puts(std::string(text) + "\n");
  if (flags & kToAlert) alert_text(text);
}

}  // namespace rip
