// What the program was at when it died.
#include "app/shell/crash_notes.h"

#include <map>
#include <string>
#include <utility>

#include "app/shell/jobs/running_job.h"
#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/throughput.h"
#include "framework/config/config_files.h"
#include "framework/dv_paths.h"
#include "platform/ending.h"
#include "platform/files.h"
#include "platform/process.h"

namespace rip {
namespace {

std::string last_run;  // its note
std::string job_note;

// How often each job was begun that has not come to its end; the running one is among them. They
// are left behind when the program ends without a word, as by the system when memory runs out, and
// when a stop finds it where it never returns from.
std::map<std::string, int> begun;
constexpr int kMostTries = 2;

std::string note_path() {
  return DvFolder() + "Config/Crashed";
}

std::string begun_path() {
  return DvFolder() + "Config/Running";
}

// Behind the run of the machine. Names may have line ends.
void read_begun() {
  std::string text;
  fwError none;
  FwCfgReadText(none, begun_path(), text);
  const std::string same_run = platform::machine_run() + '\0';
  if (!text.starts_with(same_run)) return;
  for (size_t at = same_run.size(), end; (end = text.find('\0', at)) != text.npos; at = end + 1) {
    begun.emplace(text.substr(at + 1, end - at - 1), text[at] - '0');
  }
}

void write_begun() {
  if (begun.empty()) return void(platform::delete_file(begun_path()));
  std::string text = platform::machine_run() + '\0';
  for (const auto& [note, tries] : begun) text += char('0' + tries) + note + '\0';
  platform::File file;
  if (open_file(begun_path(), platform::kWrite | platform::kCreate | platform::kTruncate, file) ==
      platform::Error::none) {
    static_cast<void>(write_at(file, 0, text.data(), text.size()));
  }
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

constexpr std::string_view kPage = "page ";

std::string page_note(uint32_t page_buffer) {
  return std::string(kPage) + std::to_string(page_buffer) + "\n";
}

}  // namespace

void ReadCrashNote() {
  if (IsAttended()) return;
  read_begun();
  fwError none;
  FwCfgReadText(none, note_path(), last_run);
  if (!last_run.starts_with(kPage)) return;
  const size_t end = last_run.find('\n') + 1;
  if (const auto blameless = begun.find(last_run.substr(end)); blameless != begun.end()) {
    --blameless->second;
  }
  last_run.resize(end);
}

bool NoteJobFile(std::string_view name) {
  std::string note = file_note(name);
  if (was_noted(note)) {
    begun.erase(note);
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

void ExcuseRunningJob() {
  static_cast<void>(platform::delete_file(begun_path()));
}

PageCrashNote::PageCrashNote(const ThroughputEntry& page) {
  // The job that runs stands behind it as blameless, unless it would make this page again.
  leave(page_note(page.number) + (page.job_number == CurrentJobNumber() ? "" : job_note));
  if (!IsAttended()) platform::begin_watched_call();
}

PageCrashNote::~PageCrashNote() {
  platform::end_watched_call();
  leave(job_note);
}

bool PageCausedCrash(uint32_t page_buffer) {
  return last_run == page_note(page_buffer);
}

void ForgetPageOfCrash() {
  if (last_run.starts_with(kPage)) was_noted(std::string(last_run));
}

}  // namespace rip
