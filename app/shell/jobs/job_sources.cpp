// The sources of jobs, and interrupts.
#include "app/shell/jobs/job_sources.h"

#include <utility>

#include "app/shell/channels/input_channels.h"
#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "app/shell/preferences.h"

namespace rip {
namespace {

// Keeps, as masks of source bits, which sources are wanted, which run and whose job is at work,
// and apart from these the interrupt. Starts and stops all go through SwitchJobQueues. A stop of
// the source whose job is running waits in requested_stops; JobSourceFinished clears the current
// source and has the waiting stops tried again. An interrupt is first requested, then delivered
// once acknowledged, until it is cleared.
constexpr JobSource kSources[] = {kExecutiveSource, kRequestSource, kChannelSource};

unsigned desired = 0, running = 0, current = 0;
unsigned requested_stops = 0, stops_begun = 0;
bool interrupt_requested = false, interrupt_delivered = false;

void start_source(JobSource source) {
  running |= source;
  stops_begun &= ~source;
  if (source != kChannelSource) return;
  EnableInputChannels();
  ReportDisabledChannels();
}

void try_to_stop(JobSource source) {
  if (source == kChannelSource) {
    // A stop may be tried several times while the channels are busy; stops_begun sees to it that
    // they are disabled only once for it.
    if (!(std::exchange(stops_begun, stops_begun | source) & source)) DisableInputChannels();
    // The source still counts as running then, and its bit in requested_stops brings the next try
    // through ApplyDeferredStops.
    if (!InputChannelsIdle()) return;
  }
  running &= ~source;
  stops_begun &= ~source;
  requested_stops &= ~source;
}

}  // namespace

void SwitchJobQueues(unsigned mask, bool stop) {
  // Only a source that runs can have a stop waiting, and a start withdraws it.
  requested_stops = stop ? requested_stops | (mask & running) : requested_stops & ~mask;
  // The current source stays wanted, so that the loop below passes it over. With sources 1 and 2
  // running, 2 current and a stop of both, desired goes from 3 to 2: source 1 is tried now, source
  // 2 after its job.
  desired = stop ? desired & ~(mask & ~current) : desired | mask;
  // Without an operator nobody would start them again.
  if (IsAttended()) general_preferences.startup_queues = static_cast<int32_t>(desired);
  for (JobSource source : kSources) {
    // Whatever an earlier stop has done, which may still wait for a job.
    if (!stop && (mask & source)) start_source(source);
    if (running & ~desired & source) try_to_stop(source);
  }
  ShellChanged(ShellChange::job_sources);
}

void StartJobQueue(JobSource source) {
  // Also true for a source that still runs but has a stop waiting: the start then takes that back.
  if ((~running | requested_stops) & source) SwitchJobQueues(source, false);
}

void StopJobQueue(JobSource source) {
  if (running & source) SwitchJobQueues(source, true);
}

void ToggleJobQueue(JobSource source) {
  SwitchJobQueues(source, running & source);
}

void StopJobQueues(unsigned mask) {
  SwitchJobQueues(mask, true);
}

void ToggleExecutiveQueue() {
  if (current != kExecutiveSource) ToggleJobQueue(kExecutiveSource);
}

void KillJobAndStopChannels() {
  RequestJobInterrupt();
  StopJobQueues(kChannelSource);
}

unsigned RunningJobSources() {
  return running;
}

unsigned StoppingJobSources() {
  return requested_stops;
}

unsigned CurrentJobSource() {
  return current;
}

void ApplyStartupQueues() {
  // Only the channels' bit counts at the start: a stored 5 becomes 1, and the Executive is not
  // started.
  general_preferences.startup_queues &= kChannelSource;
  if (general_preferences.startup_queues) {
    StartJobQueue(kChannelSource);
  } else {
    gui_monitor_puts(
        "The inputs are stopped: no folder is served. They start by the green button, by a remote "
        "client, or by \"/StartupQueues 1\" in Config/GeneralPreferences before the next start.\n");
  }
  ShellChanged(ShellChange::job_sources);
}

void JobSourceStarted(JobSource source) {
  if (running & source) current = source;
  ShellChanged(ShellChange::job_sources);
}

void JobSourceFinished(JobSource source) {
  // Must come before the deferred stops, which leave out the current source.
  if (current == source) current = 0;
  ApplyDeferredStops();
  ShellChanged(ShellChange::job_sources);
}

void ApplyDeferredStops() {
  if (const unsigned due = requested_stops & ~current) StopJobQueues(due);
}

void RequestJobInterrupt() {
  interrupt_requested = true;
  // A new request has not reached the interpreter yet, even if an earlier one has.
  interrupt_delivered = false;
}

void AcknowledgeInterrupt() {
  interrupt_delivered = std::exchange(interrupt_requested, false);
}

void ClearInterruptRequest() {
  interrupt_requested = interrupt_delivered = false;
}

bool InterruptRequested() {
  return interrupt_requested;
}

bool IsInterruptRequested() {
  return interrupt_requested || interrupt_delivered;
}

}  // namespace rip
