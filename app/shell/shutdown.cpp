// How the program ends.
#include "app/shell/shutdown.h"

#include <algorithm>
#include <utility>

#include "app/managers/cassettes.h"
#include "app/managers/output_devices.h"
#include "app/shell/alerts.h"
#include "app/shell/channels/input_channels.h"
#include "app/shell/crash_notes.h"
#include "app/shell/jobs/job_numbers.h"
#include "app/shell/jobs/job_requests.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/jobs/server_devices.h"
#include "app/shell/media_saving/media_saving_start.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/current_device.h"
#include "app/shell/output/direct_output.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/page_changes.h"
#include "app/shell/output/throughput.h"
#include "app/shell/preferences.h"
#include "app/shell/progress_slots.h"
#include "core/startup.h"
#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "host/plugins/plugin_list.h"
#include "platform/ending.h"
#include "platform/files.h"
#include "platform/standard_output.h"
#include "remote/hooks/hooks.h"

namespace rip {
namespace {

// Ends the program from whatever point it has reached. fatal_exit, fatal_exit_text and QuitIfIdle
// all lead to shut_down, which undoes only as much as `stage` says start-up has done. The data
// folder is held from LockDataFolder on by the open `lock`, and its file is deleted as one of the
// last acts.
RunStage stage = RunStage::starting;
// Set on the first entry to shut_down and not cleared again. IsInterpreterRunning then answers
// false although `stage` still says interpreting.
bool shutting_down = false;
// At file scope so that the open file outlives LockDataFolder.
platform::File lock;

std::string lock_path() {
  return DvFolder() + "Config/inUse";
}

void close_managers() {
  NoteJobFile({});
  ShutdownInputChannels();
  DestroyChannelClasses();
  AbortDirectOutput();
  CloseThroughput();
  ReleaseServerDevices();
  tell_operator(operator_side.reached, ShellStage::closing);
  CloseMediaSaving();
  // Must be copied before the preferences are saved: the next start hands this name to
  // SelectMenuDevice.
  ui_preferences.selected_device = GetMenuDeviceName();
  SaveUiPreferences();
  FinishGeneralPreferences();
  SaveCassetteManager();
  CloseAllProgressSlots();
  SaveJobNumbers();
  FinishPageChanges();  // last, since after a signal there is little time
}

// Files in folders come again.
bool waits_in_memory(const JobRequest& request) {
  return request.kind == JobRequestKind::page ||
         request.kind == JobRequestKind::page_without_media_saving;
}

[[noreturn]] void shut_down(int status) {
  // A step below may itself end in fatal_exit. That second call finds the flag set and goes
  // straight to the end of the process, so nothing is undone twice.
  if (!std::exchange(shutting_down, true)) {
    // The comparisons rely on the order of the values in RunStage.
    if (stage >= RunStage::managers_created) close_managers();
    rip_remote_stop();
    if (stage == RunStage::interpreting) status == 0 ? stop_interpreter() : abandon_interpreter();
    output_devices_shutdown();
    plugins_shutdown_all();
    tell_operator(operator_side.reached, ShellStage::closed);
    // Below `locked` the file may belong to another program: take_data_folder also ends here when
    // the folder is in use, and deleting the file then would take away the other's lock.
    if (stage >= RunStage::locked) static_cast<void>(platform::delete_file(lock_path()));
  }
  platform::finish_saying();
  platform::end_process(status);
}

}  // namespace

void fatal_exit() {
  shut_down(0);
}

void fatal_exit_text(const std::string& text) {
  if (text.empty()) fatal_exit();
  // An error that comes up during the shutdown itself leaves no note.
  if (!shutting_down) platform::write_crash_note();
  text_set_aside = nullptr;
  gui_monitor_puts(text.ends_with('\n') ? text : text + "\n");
  tell_operator(operator_side.show_fatal, translated(text));
  shut_down(1);
}

void QuitIfIdle(bool ask) {
  // Pages that wait in the queue count only while output is enabled; with output off they don't
  // hold up quitting.
  const bool outputs = IsOutputActive() || (IsOutputEnabled() && GetActiveQueueLength() > 0);
  auto viewing = [](ViewState state) { return operator_side.view && operator_side.view(state); };
  // A job that is running while its preview is open does not count as being ripped.
  const bool rips = IsJobRunning() && !viewing(ViewState::preview_open);
  const bool roam = viewing(ViewState::reducing_roam),
             preview = viewing(ViewState::reducing_preview);
  const auto files = int32_t(std::ranges::count_if(GetJobRequests(), waits_in_memory));
  if (ask && (outputs || rips || roam || preview || files) &&
      !confirmf("The RIP is busy:\n%{  A job is being output\n%}%{  A job is being ripped\n%}"
                "%{  The roam is being reduced\n%}%{  The preview is being reduced\n%}"
                "%{  %d %(file%|files%) chosen in Print File would not be printed\n%}"
                "Do you want to quit?",
                int{outputs}, int{rips}, int{roam}, int{preview}, int{files > 0}, int{files > 1},
                files)) {
    return;
  }
  fatal_exit();
}

// To be called when the work of a stage is done, since shut_down takes it as done and undoes it.
void SetRunStage(RunStage reached) {
  stage = reached;
}

bool IsInterpreterRunning() {
  return stage == RunStage::interpreting && !shutting_down;
}

bool IsShuttingDown() {
  return shutting_down;
}

platform::Error LockDataFolder() {
  using platform::Error;
  CreateFoldersForPath(lock_path());
  Error code = open_file(lock_path(), platform::kWrite | platform::kCreate, lock);
  // Another account's program was killed and has left it.
  platform::FileInfo folder;
  if (code == Error::access && stat_path(DvFolder() + "Config/", folder) == Error::none &&
      folder.writable) {
    // Reading is enough to hold a lock. Where the folder is not writable either, the code stays
    // `access`, which take_data_folder reports as missing write access.
    code = open_file(lock_path(), platform::kRead, lock);
  }
  if (code == Error::none) code = lock_file(lock);
  // A program that ends deletes the file: then the lock would be on one that nobody else can see.
  return code == Error::none && !NativeFileExists(lock_path()) ? Error::busy : code;
}

}  // namespace rip
