// What the program was at when it died.
#include "app/shell/crash_notes.h"

#include <map>
#include <string>
#include <utility>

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

// How often each job was begun that has not come to its end; the running one is among them. What
// ends the program without a word, as the system does when memory runs out, leaves them behind.
std::map<std::string, int> begun;
constexpr int kMostTries = 2;

std::string note_path() {
  return DvFolder() + "Config/Crashed";
}

std::string begun_path() {
  return DvFolder() + "Config/Running";
}

// Names may have line ends.
void read_begun() {
  std::string text;
  fwError none;
  FwCfgReadText(none, begun_path(), text);
  for (size_t at = 0, end; (end = text.find('\0', at)) != text.npos; at = end + 1) {
    begun.emplace(text.substr(at + 1, end - at - 1), text[at] - '0');
  }
}

void write_begun() {
  std::string text;
  for (const auto& [note, tries] : begun) text += char('0' + tries) + note + '\0';
  platform::write_until_stopped(begun_path(), text);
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

// Another file of the same name is another job. A channel is none: its name leads to a folder.
std::string file_note(std::string_view name) {
  const std::string path = name.empty() ? "" : build_dv_path(name, PathUse::exact);
  platform::FileInfo info;
  if (platform::stat_path(path, info) != platform::Error::none || !info.is_regular) return {};
  return "job " + std::to_string(info.size) + " " + std::to_string(info.modified) + " " + path +
         "\n";
}

std::string page_note(uint32_t page_buffer) {
  return "page " + std::to_string(page_buffer) + "\n";
}

}  // namespace

void ReadCrashNote() {
  if (IsAttended()) return;
  fwError none;
  FwCfgReadText(none, note_path(), last_run);
  if (last_run.empty()) read_begun();  // else it is known what was to blame
}

bool NoteJobFile(std::string_view name) {
  std::string note = file_note(name);
  if (was_noted(note)) {
    gui_monitor_printf("The RIP has stopped in the middle of \"%s\": it is not run again.\n", name);
    return false;
  }
  if (IsAttended() || note == job_note) return true;
  begun.erase(std::exchange(job_note, std::move(note)));
  const int tries = job_note.empty() ? 0 : ++begun[job_note];
  if (tries > kMostTries) begun.erase(std::exchange(job_note, {}));
  leave(job_note);
  write_begun();
  if (tries > 1) {
    gui_monitor_printf("The RIP was killed in the middle of \"%s\": it is %s.\n", name,
                       tries > kMostTries ? "not run again" : "run once more");
  }
  return tries <= kMostTries;
}

PageCrashNote::PageCrashNote(uint32_t page_buffer) {
  leave(page_note(page_buffer));
  if (!IsAttended()) platform::begin_watched_call();
}

PageCrashNote::~PageCrashNote() {
  platform::end_watched_call();
  leave(job_note);
}

bool PageCausedCrash(uint32_t page_buffer) {
  return was_noted(page_note(page_buffer));
}

}  // namespace rip
