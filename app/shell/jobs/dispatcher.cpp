// Chooses the next job.
#include "app/shell/jobs/dispatcher.h"

#include <algorithm>

#include "app/managers/icc_installation.h"
#include "app/managers/page_setup_manager.h"
#include "app/shell/channels/channel_jobs.h"
#include "app/shell/heartbeat.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/disk_watch.h"
#include "app/shell/rip_configuration.h"
#include "core/devices/activation.h"

namespace rip {
namespace {

// With windows, whatever the operator does ends the sleep.
constexpr int32_t kIdleSleep = 20, kAttendedIdleSleep = 200;

// A name and not a pointer, so it does no harm when the channel goes away: the search then begins
// at the first channel.
std::string last_served;

// The first with a job behind the one that was served last.
InputChannel* next_channel() {
  std::vector<InputChannel*> channels = InputChannels();
  auto last = std::ranges::find_if(
      channels, [](const InputChannel* channel) { return channel->name() == last_served; });
  // With A, B and C, and B served last, the order becomes C, A, B. B gets another turn only if
  // neither of the others has a job.
  if (last != channels.end()) std::ranges::rotate(channels, last + 1);
  auto found = std::ranges::find_if(channels, &InputChannel::offers_job);
  return found == channels.end() ? nullptr : *found;
}

JobSetup take_from(InputChannel& channel) {
  last_served = channel.name();
  TakeChannelJob(channel);
  JobSourceStarted(kChannelSource);
  // The operator is told, but the job is still taken with that page setup.
  if (!IsPageSetupUsable(channel.settings.page_setup)) {
    gui_monitor_printf("Channel %s uses invalid page setup %s.\n", channel.name(),
                       channel.settings.page_setup);
  }
  return ChannelJobSetup(channel.name(), channel.settings.page_setup);
}

// The order is the priority: a pending configuration, requests, channels, then the executive. A
// setup of kind `none` means that there is nothing to do now.
JobSetup find_job() {
  if (TakeConfigureRipPending()) return ConfigurationJobSetup();
  ApplyDeferredStops();
  if (!IsPageFolderThere()) return {};
  const unsigned sources = RunningJobSources();
  if (const JobRequest* request = TakeJobRequest(); request && (sources & kRequestSource)) {
    JobSourceStarted(kRequestSource);
    return RequestJobSetup(*request);
  }
  SetBusyIndicator(BusyIndicator::input, sources & kChannelSource);
  if (InputChannel* channel = next_channel(); channel && (sources & kChannelSource)) {
    // Without room the channel's job stays where it is, and the executive may still get its turn.
    if (HasRoomForJob()) return take_from(*channel);
  }
  if (!(sources & kExecutiveSource)) return {};
  JobSourceStarted(kExecutiveSource);
  const auto& page_setup = operator_side.executive_page_setup;
  return ExecutiveJobSetup(page_setup ? page_setup() : "");
}

}  // namespace

// A job that end_config_job has already put into `job` skips the loop and starts at once.
// Otherwise each round does the work that must not fall into a job, looks for one, and sleeps if
// there is none.
bool dispatch_next_job(JobSetup& job) {
  SetBusyIndicator(BusyIndicator::interpreter, false);
  while (job.kind == JobKind::none) {
    tell_operator(operator_side.between_jobs);
    RunPendingIccInstall();
    run_pending_service_procedures();
    SaveInputChannelsIfDirty();
    job = find_job();
    const int32_t sleep = operator_side.sleep ? kAttendedIdleSleep : kIdleSleep;
    // False leaves `job` empty and the interpreter shown as idle; the caller reports an interrupt.
    if (job.kind == JobKind::none && !WaitOnce(sleep)) return false;
  }
  SetBusyIndicator(BusyIndicator::input, false);
  SetBusyIndicator(BusyIndicator::interpreter, true);
  return true;
}

void end_config_job(JobSetup& job, bool failed, bool without_page) {
  // Emptied first, because a channel may put its next job into `job` below.
  const JobSetup ended = std::exchange(job, {});
  if (ended.kind == JobKind::executive) {
    tell_operator(operator_side.executive_job_ended);
    JobSourceFinished(kExecutiveSource);
  } else if (ended.kind == JobKind::request) {
    RemoveJobRequest(ended.number);
    JobSourceFinished(kRequestSource);
    // Asked after the removal, so that the queue stops once its last request is done.
    if (!TakeJobRequest()) StopJobQueue(kRequestSource);
  } else if (ended.kind == JobKind::channel) {
    InputChannel* channel = FindInputChannel(ended.name);
    // EndChannelJob must come first, as it has to run for every job whose channel still exists.
    // Room matters only if it answers that another job belongs to this one; that job then goes
    // ahead of the other sources.
    if (channel && EndChannelJob(*channel, failed, without_page) && HasRoomForJob()) {
      job = take_from(*channel);
    } else {
      JobSourceFinished(kChannelSource);
    }
  }
}

}  // namespace rip
