// The config device.
#include "app/shell/jobs/config_device.h"

#include <algorithm>
#include <cctype>
#include <optional>
#include <utility>

#include "app/shell/channels/channel_device.h"
#include "app/shell/channels/input_channels.h"
#include "app/shell/crash_notes.h"
#include "app/shell/jobs/dispatcher.h"
#include "app/shell/jobs/generated_jobs.h"
#include "app/shell/jobs/job_file.h"
#include "app/shell/jobs/job_report.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/jobs/server_devices.h"
#include "app/shell/media_saving/media_saving_start.h"
#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/disk_watch.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/queue_device.h"
#include "app/shell/progress_slots.h"
#include "app/shell/remote_control.h"
#include "app/shell/rip_configuration.h"
#include "calibration/icc/icc_device.h"
#include "calibration/icc/icc_install.h"
#include "core/devices/device_stubs.h"
#include "core/interp/errors.h"
#include "core/interp/job_timer.h"
#include "core/interp/parameters/language_level.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/syntax/joined_jobs.h"
#include "core/interp/syntax/object_text.h"
#include "core/pagedev/runs/accelerator.h"
#include "core/system/job_save.h"
#include "framework/ps_path.h"

namespace rip {
namespace {

using Config = DeviceStubs<struct ShellConfigDevice>;

// The first opening leads from `unopened` to `boot_job`, the opening after the boot job to
// `running`, and a quit back to `unopened`. `booted_before` outlasts the quit, so that what
// belongs to the program's start isn't done again.
enum class Phase { unopened, boot_job, running };
Phase phase = Phase::unopened;
bool booted_before = false;

int32_t descriptor = 0;  // of the last opening: an older one is refused
bool is_open = false;
// Filled by begin_job, or already by end_job when a channel has a further job that belongs to the
// one just ended. Closing the device leaves it alone.
JobSetup job;
bool dispatched = false;  // since the opening
std::string text;         // that has not been read yet

int32_t debug = 0, job_failed = 0;
bool begun_before = false;  // the job's file, in a run that was killed, so it is refused

// Written by KeepDeviceSettings and put back by TakeBackDeviceSettings.
IccInstallRequest embedded_profiles_before = {};

struct TextParam {
  // `size` counts a closing null: a field of 32 takes 31 characters at most.
  std::string_view name;
  size_t size;
  std::string value = {};
};
TextParam async = {"ConfigAsync", 52};
// In the order in which a channel's plug-in gets them.
TextParam status[] = {
    {"appletalktype", 32}, {"printername", 32}, {"jobstate", 256}, {"jobname", 256}};
// These point into the values of `status` and are lent to a channel's plug-in, so set_status fills
// them again after each change: an assignment may move a string's characters.
const char* status_texts[std::size(status)];

// ---------------------------------------------------------------- jobs

void finish_boot() {
  phase = Phase::running;
  // The phase changes after every boot job, the rest is done once in the program's life.
  if (std::exchange(booted_before, true)) return;
  MediaSavingInit();
  tell_operator(operator_side.reached, ShellStage::booted);
  ApplyStartupQueues();
  StartDiskWatch();
  OpenToRemoteCommands();
}

void forget_job_settings() {
  ReleaseServerDevices();
  clear_unheld_accelerator_claims();
  // With one the server could not set up the next job.
  system_params.SystemParamsPassword.clear();
  if (device_entry* pages = device_find("pagebuffer"); pages && pages->type)
    pages->type->init_device(pages);
}

// Does nothing where no job runs, so every opening and a quit may call it. What the report and the
// decision about another try need is gathered before JobEnded and end_config_job, since the latter
// empties `job`.
void end_job() {
  if (!IsJobRunning()) return;
  // Cut off before its first page it may have ended without an error.
  if (GetJobOutcome().pages == 0) static_cast<void>(FailIfOverwritten());
  // The exchange stands first so that the flag is cleared in any case and can't fail the next job.
  const bool failed = std::exchange(job_failed, 0) != 0 || JobErrorFlagged();
  // The job's file is about to go: its pages must outlast a power cut.
  if (HasJobRippedPages()) SyncPageBufferFolder();
  const JobSetup ended = job;
  const JobOutcome outcome = GetJobOutcome();
  // The next start tries again what gave no page, but not what somebody has killed.
  const bool without_page =
      outcome.pages + outcome.left_out == 0 && !begun_before && !IsInterruptRequested();
  JobEnded(failed);
  NoteJobFile({});
  forget_job_settings();
  // From here on `job` may be the channel's next job; the report therefore takes the copy.
  end_config_job(job, failed, without_page);
  WatchJobFile({});
  ReportJob(ended, outcome, failed);
  for (TextParam& param : std::span(status).last(2)) param.value.assign("");  // the job's own
}

// Chooses the job and makes the text that the server reads. False when the wait for a job was
// interrupted: `dispatched` then stays false, and the next read tries again.
bool begin_job() {
  if (phase == Phase::boot_job) {
    write_boot_devices_job("Sys/BootDevices");
    // The pending request is taken first, even when `booted_before` would decide alone; otherwise
    // it would be left over and bring a configuration job after the boot job.
    job = BootJobSetup(TakeConfigureRipPending() || booted_before);
  } else if (!dispatch_next_job(job)) {
    return false;
  }
  job_failed = 0;
  begun_before = false;
  if (!job.input.empty()) {
    ProtectServerDevices();
    job_timer_start(system_params.JobTimeout);  // whoever has its file may never answer
  }
  JobStarted(job.number);
  text = SetupText(job);
  if (!job.page_setup.empty()) {
    gui_monitor_printf("Setup loaded: \"%s\"\n", CurrentPageSetupName());
  }
  if (debug) gui_monitor_printf("CONFIG> %s\n", text);
  return true;
}

// An opening settles the job before it but doesn't choose the next one. That is left to the first
// read, which may wait there for as long as no job comes.
int32_t config_device_open(device_entry* /*device*/, const char* /*name*/, int32_t flags) {
  // A job that opened it would count as done, and take the next one's place.
  if (job_is_running || !(flags & (kOpenRead | kOpenBoth)))
    return Config::refuse(DeviceError::invalidaccess);
  if (phase == Phase::unopened) {
    phase = Phase::boot_job;
    // The phase moves on only when the boot job was really handed out: after an opening without a
    // read, `job` isn't of that kind, and the next read still gives the boot job.
    if (!booted_before) tell_operator(operator_side.reached, ShellStage::boot_job);
  } else if (phase == Phase::boot_job && job.kind == JobKind::boot) {
    finish_boot();
  }
  end_job();
  dispatched = false;
  is_open = true;
  // Runs from 1 to INT32_MAX and then starts at 1 again, so it is never 0 after an opening.
  descriptor = descriptor % INT32_MAX + 1;
  return Config::accept(descriptor);
}

bool is_current(int32_t handle) {
  return is_open && handle == descriptor;
}

// The first read after an opening starts the job, later ones go on with its text. With a buffer of
// 8192, a text of 10000 characters is given as 8192, then 1808, then 0.
int32_t config_device_read(device_entry* /*device*/, int32_t handle, uint8_t* buffer,
                           int32_t size) {
  if (!is_current(handle)) return Config::refuse();
  if (!dispatched && !begin_job()) return Config::refuse(DeviceError::interrupt);
  dispatched = true;
  const size_t count = std::min(text.size(), static_cast<size_t>(size));
  std::copy_n(text.begin(), count, buffer);
  text.erase(0, count);
  return Config::accept(static_cast<int32_t>(count));
}

int32_t config_device_close(device_entry* /*device*/, int32_t handle) {
  // The job runs on after this; the next opening ends it. An old handle is accepted too, but
  // leaves the present opening as it is.
  if (is_current(handle)) is_open = false;
  return Config::accept();
}

// ---------------------------------------------------------------- parameters

ParamResult set_integer(int32_t& field, const device_param& param) {
  if (param.value_type != ParamType::integer) return ParamResult::wrong_type;
  field = param.value.integer;
  return ParamResult::accepted;
}

// The server says so while $error still tells what it was.
ParamResult set_job_failed(const device_param& param) {
  // Puts together a line such as "typecheck in show in document 3", the last part when
  // job_in_file() is 2. The first document isn't mentioned, and an error that has no name or
  // command leaves out that part.
  std::string text, scratch;
  for (const char* key : {"errorname", "command"}) {
    const ps_object* object = recorded_error(key);
    const auto word = object ? object_to_text(*object, scratch) : std::nullopt;
    if (word && !word->empty()) text += (text.empty() ? "" : " in ") + std::string(*word);
  }
  if (job_in_file() > 0) text += " in document " + std::to_string(job_in_file() + 1);
  // Some errors say in words what is wrong.
  const ps_object* info = recorded_error("errorinfo");
  // Words are taken only from an array of two whose first element is null and whose second is a
  // string. Other forms of errorinfo add nothing.
  if (info && info->is(PsType::array) && info->length == 2 && info->array[0].is(PsType::null) &&
      info->array[1].is(PsType::string)) {
    const auto words = object_to_text(info->array[1], scratch);
    if (words) text += ": " + std::string(*words);
  }
  std::ranges::replace_if(
      text, [](unsigned char c) { return std::iscntrl(c); }, '?');
  // That the file was overwritten explains the error better than the error itself, so it takes the
  // place of the text.
  NoteJobError(IsJobFileOverwritten() ? kOverwritten : text);
  return set_integer(job_failed, param);
}

// Its file would be deleted as that of a job without a page.
ParamResult fail_for_page_left() {
  NoteJobError(message_text("nobody has shown its page, and \"Auto showpage\" is off"));
  // Set here whatever value the parameter has; end_job reads it and clears it.
  job_failed = 1;
  return ParamResult::accepted;
}

ParamResult set_text(TextParam& field, const device_param& param) {
  if (param.value_type != ParamType::string) return ParamResult::wrong_type;
  // The old value stays when the new one is refused, which set_status relies on.
  if (param.text().size() >= field.size) return ParamResult::out_of_range;
  field.value = param.text();
  return ParamResult::accepted;
}

ParamResult set_status(TextParam& field, const device_param& param) {
  const std::string before = field.value;
  const ParamResult result = set_text(field, param);
  // Covers a refused value as well as one that is the same: neither is noted again or sent to the
  // plug-in.
  if (field.value == before) return result;
  if (field.name == "jobname") NoteJobStarted(field.value);
  if (field.name == "jobstate" && field.value == "printing") NoteJobPrinting();
  std::ranges::transform(status, status_texts,
                         [](const TextParam& one) { return one.value.c_str(); });
  // Only a job from a channel has a plug-in to tell, and its channel may be gone by now.
  if (InputChannel* channel = job.kind == JobKind::channel ? FindInputChannel(job.name) : nullptr) {
    channel->block.status_count = std::ssize(status_texts);
    channel->block.status_texts = status_texts;
    channel->block.status_changed = 1;
  }
  return result;
}

ParamResult set_job_file(const device_param& param) {
  if (param.value_type != ParamType::string) return ParamResult::wrong_type;
  WatchJobFile(param.text());
  // A false answer means that the file was noted before. `begun_before` then keeps end_job from
  // counting the job as one without a page, which the next start would try again.
  begun_before = !NoteJobFile(param.text());
  if (!begun_before) return ParamResult::accepted;
  NoteJobError("it was begun before, and some of its pages may be out");
  return ParamResult::configuration_error;
}

// As a system parameter it would wait for the job's first save.
ParamResult set_language_level(const device_param& param) {
  if (param.value_type != ParamType::integer) return ParamResult::wrong_type;
  if (param.value.integer < 1 || param.value.integer > 3) return ParamResult::out_of_range;
  // The switch works from the system parameter, so the field has to be set first.
  system_params.LanguageLevel = static_cast<uint8_t>(param.value.integer);
  return language_level_switch() ? ParamResult::accepted : ParamResult::configuration_error;
}

ParamResult config_device_set_param(device_entry* /*device*/, const device_param* param) {
  Config::accept();
  if (!param->name) return ParamResult::configuration_error;
  const std::string_view name = param->key();
  if (name == "ConfigDebug") return set_integer(debug, *param);
  if (name == "ConfigJobFailed") return set_job_failed(*param);
  if (name == "ConfigLanguageLevel") return set_language_level(*param);
  if (name == "ConfigJobFile") return set_job_file(*param);
  if (name == "ConfigPageLeft") return fail_for_page_left();
  if (name == "ConfigMountInputs") {
    return MountChannelDevices() ? ParamResult::accepted : ParamResult::configuration_error;
  }
  if (name == async.name) return set_text(async, *param);
  // Names that are unknown here are ignored and not refused.
  auto* field = std::ranges::find(status, name, &TextParam::name);
  return field == std::end(status) ? ParamResult::ignored : set_status(*field, *param);
}

// The place in a listing without names; start_param sets it back.
int32_t params_told = 0;

ParamResult config_device_get_param(device_entry* /*device*/, device_param* param) {
  // Made anew for each call, so that the values are those of the moment. Its length must agree
  // with the 3 that start_param answers.
  const device_param readable[] = {string_param(async.name, async.value),
                                   string_param("ConfigRasters", job.rasters),
                                   boolean_param("ConfigJobFileReplaced", IsJobFileReplaced())};
  Config::accept();
  // With a name, that one is looked up; without, each call gives the next, and the remainder keeps
  // the index in range even if more are asked for than were announced.
  const auto* found = param->name ? std::ranges::find(readable, param->key(), &device_param::key)
                                  : &readable[params_told++ % std::ssize(readable)];
  if (found == std::end(readable)) return ParamResult::ignored;
  *param = *found;
  return ParamResult::accepted;
}

}  // namespace

// The settings are taken back before the job is ended. If end_job has then picked up a further job
// of the channel, that job is let go here and its source marked as finished, because the server
// starts with the boot job.
void ResetConfigDeviceOnQuit() {
  TakeBackDeviceSettings();
  end_job();
  if (job.kind == JobKind::channel) {
    // The job that belongs to the one before waits for its turn like any other.
    if (InputChannel* channel = FindInputChannel(job.name)) channel->block.flags = 0;
    JobSourceFinished(kChannelSource);
  }
  job = {};
  phase = Phase::unopened;
  QuiesceInputChannels();
}

void KeepDeviceSettings() {
  // Whatever is kept here must be put back in TakeBackDeviceSettings, or a job's setting would
  // outlast its save.
  KeepOutputState();
  if (auto* request = icc_device_request("jobicc")) embedded_profiles_before = *request;
}

void TakeBackDeviceSettings() {
  TakeBackOutputState();
  if (auto* request = icc_device_request("jobicc")) *request = embedded_profiles_before;
}

bool ConfigDeviceRunning() {
  return phase == Phase::running;
}

bool ConfigJobIsRipConfiguration() {
  return job.kind == JobKind::configuration;
}

std::string CurrentJobName() {
  return job.name;
}

std::string CurrentPageSetupName() {
  return FwPsPathUnescaped(FwPsPathLeafName(job.page_setup));
}

// The table is ready before any code runs. Entries that aren't assigned here stay as Config::type
// makes them.
constinit device_type config_device_type = [] {
  device_type type = Config::type(5, 0);
  type.open_file = config_device_open;
  type.read_file = config_device_read;
  // Text written to the present opening is dropped, but counted as written in full.
  type.write_file = [](device_entry*, int32_t handle, const uint8_t*, int32_t size) {
    return is_current(handle) ? Config::accept(size) : Config::refuse();
  };
  type.close_file = type.abort_file = config_device_close;
  type.bytes_file = [](device_entry*, int32_t, int64_t* count, Bytes which) {
    *count = std::ssize(text);
    // Only the text that is still unread can be told; a total is refused.
    return which == Bytes::total ? Config::refuse() + 1 : Config::accept(1);
  };
  type.set_param = config_device_set_param;
  type.start_param = [](device_entry*) {
    params_told = 0;
    return Config::accept(3);
  };
  type.get_param = config_device_get_param;
  type.dismount_device = [](device_entry*) { return Config::accept(); };
  type.buffer_size = [](device_entry*) { return Config::accept(8192); };
  return type;
}();

}  // namespace rip
