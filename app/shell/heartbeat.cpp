// Where the interpreter's poll and the shell's timers meet.
#include "app/shell/heartbeat.h"

#include <utility>

#include "app/shell/gui_timers.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/output_control.h"
#include "app/shell/shutdown.h"
#include "core/devices/activation.h"
#include "core/devices/device.h"
#include "core/devices/os_device.h"
#include "core/interp/errors.h"
#include "core/interp/job_timer.h"
#include "core/interp/run.h"
#include "framework/control.h"
#include "host/plugins/plugin_library.h"
#include "platform/ending.h"

namespace rip {
namespace {

constexpr int32_t kTick = 20, kLongestSleepUnderDialog = 200;

int32_t service_interrupt = 0;

bool waits_for_operator() {
  return operator_side.has_modal_window && operator_side.has_modal_window();
}

// Where timers are suspended a device is in the middle of something, and not for long unless it
// has asked a question.
void end_when_asked() {
  if (gui_timers_suspended && !waits_for_operator()) return;
  platform::note_chance_to_end();
  if (platform::stop_requested() && !IsShuttingDown()) fatal_exit();
}

bool runs_timers_in_poll() {
  return !plugin_call_in_progress() && IsInterpreterRunning();
}

void run_timers_or_sleep(int32_t longest_sleep) {
  end_when_asked();
  RunGuiTimersOrSleep(longest_sleep);
}

}  // namespace

int32_t ShellTick(bool outermost) {
  const JobTimerHeld not_the_jobs_work;
  end_when_asked();
  bool again = RunGuiTimers();
  if (IsOutputFlowing()) os_tick_again_soon();
  // A job that is being set up can't take it yet, and its start would clear it.
  if (InterruptRequested() && (interrupts_enabled || !IsJobRunning())) {
    AcknowledgeInterrupt();
    return kTickleInterrupt;
  }
  if (service_interrupt) return std::exchange(service_interrupt, 0);
  if (again) return kTickleAgain;
  if (!outermost || !OutputWantsPriority()) return kTickleDone;
  RunGuiTimersOrSleep();
  return kTickleAgain;
}

void RequestServiceInterrupt(int32_t number) {
  if (service_interrupt == 0) service_interrupt = number;
}

void WaitWithoutPolling(int32_t longest_sleep) {
  const JobTimerHeld waiting;
  run_timers_or_sleep(longest_sleep);
}

bool WaitOnce(int32_t longest_sleep) {
  const JobTimerHeld waiting;
  return WaitForSender(longest_sleep);
}

bool WaitForSender(int32_t longest_sleep) {
  run_timers_or_sleep(longest_sleep);
  if (!IsInterpreterRunning()) return true;
  return (!poll_due() || often_activate() >= 0) && poll_interrupt();
}

bool PollFromFramework(bool wait, bool may_abort) {
  if (!FpIsMainThread()) return false;
  const bool is_modal = wait && waits_for_operator();
  if (is_modal) end_when_asked();
  if (!runs_timers_in_poll()) return false;
  // The job stands still under a dialog; an interrupt waits for it.
  if (is_modal) return RunGuiTimers(), false;
  bool interrupted = wait ? !WaitOnce() : poll_due() && often_activate() < 0;
  return interrupted && may_abort;
}

void SleepUnderDialog() {
  if (!runs_timers_in_poll()) return operator_side.sleep(kTick);
  SleepUntilGuiTimer(kLongestSleepUnderDialog, operator_side.sleep);
}

}  // namespace rip
