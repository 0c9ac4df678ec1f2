// What the program was at when it died.
#include "app/shell/crash_notes.h"

#include <string>

#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "framework/config/config_files.h"
#include "framework/dv_paths.h"
#include "platform/ending.h"
#include "platform/files.h"

namespace rip {
namespace {

std::string last_run;  // its note
std::string job_note;

std::string note_path() {
  return DvFolder() + "Config/Crashed";
}

void leave(const std::string& note) {
  if (!IsAttended()) platform::set_crash_note(note_path(), note);
}

// The note stays on the disk until it has done its work, in case this run is killed before that.
bool was_noted(const std::string& note) {
  if (note.empty() || note != last_run) return false;
  last_run.clear();
  static_cast<void>(platform::delete_file(note_path()));
  return true;
}

// Another file of the same name is another job.
std::string file_note(std::string_view name) {
  const std::string path = name.empty() ? "" : build_dv_path(name, PathUse::exact);
  platform::FileInfo info;
  if (platform::stat_path(path, info) != platform::Error::none) return {};
  return "job " + std::to_string(info.size) + " " + std::to_string(info.modified) + " " + path +
         "\n";
}

std::string page_note(uint32_t page_buffer) {
  return "page " + std::to_string(page_buffer) + "\n";
}

}  // namespace

void ReadCrashNote() {
  fwError none;
  if (!IsAttended()) FwCfgReadText(none, note_path(), last_run);
}

bool NoteJobFile(std::string_view name) {
  std::string note = file_note(name);
  if (was_noted(note)) {
    gui_monitor_printf("The RIP has stopped in the middle of \"%s\": it is not run again.\n", name);
    return false;
  }
  job_note = std::move(note);
  leave(job_note);
  return true;
}

PageCrashNote::PageCrashNote(uint32_t page_buffer) {
  leave(page_note(page_buffer));
}

PageCrashNote::~PageCrashNote() {
  leave(job_note);
}

bool PageCausedCrash(uint32_t page_buffer) {
  return was_noted(page_note(page_buffer));
}

}  // namespace rip
