// What the shell asks of an operator, and shows him. A program with windows fills this record
// before it starts the shell; where a function is empty there is nobody to show it to.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace rip {

struct ProgressSlot;

// The points of start-up and shutdown at which windows come and go, in their order.
enum class ShellStage {
  framework_ready,     // nothing has been said or read yet
  messages_loaded,     // the data folder is known, and locked
  preferences_read,    // before the factory reset
  configuration_read,  // before the memory report
  managers_created,    // `host_services` is filled; the interpreter starts next
  boot_job,
  booted,
  closing,  // the channels have stopped; settings are saved next
  closed,
};

enum class ShellChange {
  job_sources,    // also the start and end of a job
  configuration,  // of the RIP
  channels,
  queues,
  output_status,
  output_busy,
  current_device,
  media,
  flats,  // of media saving
};

enum class BusyIndicator { input = 0, interpreter = 1, output = 2 };

enum class ViewState { preview_open, reducing_roam, reducing_preview };

struct OperatorSide {
  // Texts are translated already.
  std::function<void(const std::string& text)> show_alert;
  std::function<bool(const std::string& question, bool usual_answer)> ask;
  std::function<void(const std::string& text)> show_fatal;
  std::function<void(std::string_view text)> show_monitor_text;
  std::function<void(std::string_view text)> show_screen_log;
  std::function<void()> beep;

  std::function<void(ShellStage stage)> reached;
  std::function<void(ShellChange what)> changed;
  std::function<void(BusyIndicator which, bool on)> set_busy_indicator;
  // Handles one event of the windows; false when there was none.
  std::function<bool()> pump;
  // For at most so long, and only until the operator does something.
  std::function<void(int milliseconds)> sleep;
  std::function<bool()> has_modal_window;
  // Between two jobs, whenever the dispatcher looks for the next.
  std::function<void()> between_jobs;

  std::function<void(const ProgressSlot&slot)> open_dial, update_dial, close_dial;

  // While a view or a page's dialog is open no page starts, and a page in a view is not deleted.
  std::function<bool()> holds_up_output;
  std::function<bool(uint32_t page_buffer)> shows_page;
  std::function<bool(ViewState state)> view;

  std::function<std::string()> executive_page_setup;
  std::function<void()> executive_job_ended;
};
extern OperatorSide operator_side;

// Whether somebody is there to answer questions and to put things right.
inline bool IsAttended() {
  return operator_side.ask != nullptr;
}

// Calls one of the record's functions, if it is there.
template <typename Function, typename... Arguments>
void tell_operator(const Function& function, const Arguments&... arguments) {
  if (function) function(arguments...);
}
inline void ShellChanged(ShellChange what) {
  tell_operator(operator_side.changed, what);
}
inline void SetBusyIndicator(BusyIndicator which, bool on) {
  tell_operator(operator_side.set_busy_indicator, which, on);
}

}  // namespace rip
