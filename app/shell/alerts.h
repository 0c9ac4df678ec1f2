// Warnings and questions. Without an operator a warning is a line on the monitor, and a question
// gets its usual answer; so it does when he has switched warnings off.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "app/shell/monitor.h"

namespace rip {

// While it is raised he is told nothing and asked nothing, as if there were none.
extern int operator_unasked;

bool may_ask_operator();

// These two take a text as it is, the others a template.
void alert_text(std::string_view text);
bool ask_operator(std::string_view question, bool usual_answer);

template <typename... Arguments>
void alert(std::string_view format, const Arguments&... arguments) {
  alert_text(message_text(format, arguments...));
}
template <typename... Arguments>
bool confirmf(std::string_view format, const Arguments&... arguments) {
  return ask_operator(message_text(format, arguments...), true);
}
template <typename... Arguments>
bool confirmf_default_no(std::string_view format, const Arguments&... arguments) {
  return ask_operator(message_text(format, arguments...), false);
}
inline bool confirm(std::string_view question) {
  return ask_operator(question, true);
}
inline bool confirm_default_no(std::string_view question) {
  return ask_operator(question, false);
}

// What the framework warns of is an alert, but while `work` runs it is only gathered here.
void alert_from_framework(const std::string& text);
std::string warnings_during(const std::function<void()>& work);

// A refusal of something that the operator has just asked for.
void beep_and_alert(std::string_view text);

enum ReportFlags : unsigned { kToMonitor = 1, kToAlert = 2, kToBoth = 3 };
// Without windows both are the monitor, which gets it once.
void report_text(unsigned flags, std::string_view text);
inline void ReportToMonitorAndAlert(std::string_view text) {
  report_text(kToBoth, text);
}

}  // namespace rip
