// What remote clients ask of the shell.
#include "app/shell/remote_control.h"

#include <string>
#include <vector>

#include "app/managers/page_setup_manager.h"
#include "app/shell/channels/input_channels.h"
#include "app/shell/gui_timers.h"
#include "app/shell/heartbeat.h"
#include "app/shell/jobs/calibration_jobs.h"
#include "app/shell/jobs/job_requests.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/shutdown.h"
#include "core/interp/errors.h"
#include "remote/hooks/hooks.h"
#include "remote/hooks/link.h"

namespace rip {
namespace {

constexpr int32_t kDrainPeriod = 100;

GuiTimer* drain_timer = nullptr;

std::vector<std::string> page_setup_names() {
  std::vector<std::string> names;
  for (const PageSetupEntry& entry : page_setup_manager.entries) names.push_back(entry.name);
  return names;
}

int32_t queue_file(const std::string& ps_name, const RemoteJob& job) {
  // The request is queued before the queue is started, so there is something in it by then.
  const int32_t number = queue_job_request({ps_name, job.page_setup, job.override_ps});
  StartGuiJobQueue();
  return number;
}

int32_t queue_calibration(const RemoteCalibration& calibration, const RemoteJob& job) {
  return queue_calibration_job({.kind = CalibrationJobKind(calibration.kind),
                                .colorants = TargetColorants(calibration.colorants),
                                .page_setup = job.page_setup,
                                .override_ps = job.override_ps,
                                .sweep_start = calibration.sweep_start,
                                .sweep_step = calibration.sweep_step,
                                .sweep_end = calibration.sweep_end});
}

void set_input_channels(bool running) {
  // Only starting goes on to `LeaveInputStartsUnasked`; stopping leaves that alone.
  if (!running) return StopJobQueue(kChannelSource);
  StartJobQueue(kChannelSource);
  LeaveInputStartsUnasked();
}

InputChannelState input_channels() {
  const bool running = RunningJobSources() & kChannelSource;
  // While the channels are stopping, `running` is still true and `active` already false, so a
  // client can tell winding down from stopped.
  return {.active = running && !(StoppingJobSources() & kChannelSource), .running = running};
}

// The job's time runs on, or a peer that has lost its power would hold up all others for ever.
// A job that can take an interrupt gets it from the poll. It must not end for it before that, or
// the interrupt would come a second time, in the middle of the report.
bool keep_alive() {
  // With a request pending, this stays true while interrupts are enabled and turns false while
  // they are not. A failed wait for the sender ends it either way.
  return WaitForSender(0) && (interrupts_enabled || !InterruptRequested());
}

// These are called from the remote side. The lambdas adapt functions whose results or parameters
// differ; `kill_running_job`, for one, drops the answer of `KillJobByNumber`.
constexpr RemoteServices kServices = {
    .quit = [] { fatal_exit(); },
    .keep_alive = keep_alive,
    .request_service_interrupt = RequestServiceInterrupt,
    .page_setup_names = page_setup_names,
    .page_setup_usable = [](std::string_view name) { return IsPageSetupUsable(name); },
    .queue_file = queue_file,
    .queue_calibration = queue_calibration,
    .kill_running_job = [] { KillJobByNumber(CurrentJobNumber()); },
    .kill_job = KillJobByNumber,
    .set_input_channels = set_input_channels,
    .input_channels = input_channels,
};

// The start functions answer null for success and otherwise the text to end the program with.
void end_on(const char* failure) {
  if (failure) fatal_exit_text(failure);
}

void rip_remote_register_drain() {
  StartGuiTimer(drain_timer, periodic_timers_held, kDrainPeriod, remote_drain_tick);
}

}  // namespace

void StartRemoteInterface(const CommandLine& line) {
  // Either one is enough: an instance of 0 or above, or a client reference. With neither,
  // `remote_services` is left untouched.
  if (line.instance < 0 && line.client_reference.empty()) return;
  // Set before the start, so that the services are in place as soon as the interface runs.
  remote_services = kServices;
  end_on(rip_remote_start(line.client_reference, line.base_port, line.instance, line.host_name));
}

void OpenToRemoteCommands() {
  if (!remote_interface_started()) return;
  // The timer is set for every interface that has started, but only a persistent instance goes on
  // to register its services. It comes first, so that draining is arranged before they are
  // announced.
  rip_remote_register_drain();
  if (remote_instance_is_persistent()) end_on(rip_remote_register_services());
}

bool KillJobByNumber(int32_t number) {
  // A number of 0 or below is never taken for the running job, whatever `CurrentJobNumber`
  // answers.
  if (number > 0 && number == CurrentJobNumber()) {
    // This only asks for the interrupt: true means that the request was made, not that the job has
    // already ended.
    RequestJobInterrupt();
    return true;
  }
  if (!RemoveJobRequest(number)) return false;
  // Reached only after a request was removed, so an unknown number does not stop the source.
  if (!TakeJobRequest()) StopJobQueue(kRequestSource);
  return true;
}

}  // namespace rip
