// The files of one spool folder on their way to being jobs: each waits until it has stayed the same
// for some scans, and is ready then.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/folder_watch.h"
#include "plugins/spool/ended_files.h"

namespace rip::plugin::spool {

struct JobEntry {
  enum class State {
    waiting,
    ready,
    running,
    ignored,  // has run, and stays where it is: it doesn't run again until it changes
    kept,     // the same, also after the next start: pages may be out, or it can't be taken away
    owed,     // is taken away when its folder is back, or has room
  };

  std::string name;
  FileStamp stamp;         // while it runs: as it was when it was chosen
  int64_t arrived = 0;     // as `time_of_arrival` has it
  int64_t came = arrived;  // when it takes its place in the queue
  State state = State::waiting;
  int32_t scans = 0;  // that have seen it since it was found
  int32_t scans_left = 0;
  int32_t scans_in_vain = 0;  // since it changed last
  bool reported = false;      // as stuck
  FolderIdentity home = {};   // where it has run
  bool failed = false;        // when it ran

  bool has_run() const {
    return state == State::ignored || state == State::kept || state == State::owed;
  }
};

// Why a file does not become a job, however long it stays as it is.
enum class Obstacle { none, unreadable, empty, being_written, is_folder };

// Whoever came earlier goes first, in whichever folder, then those with lower numbers in their
// names.
bool comes_before(const JobEntry& a, const JobEntry& b);

class JobTable {
 public:
  // `folder` ends in a separator; `wait` counts scans.
  void configure(std::string folder, int32_t wait);

  // Brings the table in line with the files that are there. True when some were new.
  bool update(std::vector<FileFacts> files);

  // Files that have waited in vain for a while, each once.
  std::vector<std::pair<std::string, Obstacle>> take_stuck() { return std::exchange(stuck_, {}); }

  // Files that were owed and are back as they were, now as kept.
  std::vector<JobEntry> take_owed() { return std::exchange(owed_, {}); }
  void forget_waiting();

  // What an earlier table had to leave in the folder is owed, too.
  void take_over(const std::vector<EndedFile>& files);
  std::vector<EndedFile> ended_files() const;

  const JobEntry* candidate() const;  // the first that is ready
  // One that came before it has just been found, and must only wait as all do.
  bool expects_before(const JobEntry& entry) const;
  const JobEntry* running() const { return running_; }
  // As the file was when it ran.
  const FileStamp& stamp_of(const std::string& name) const { return entries_.at(name).stamp; }
  // The candidate runs, unless it has changed at the last moment.
  bool begin_job();
  // False when the file is another one by now, which then waits for its own turn. It may have taken
  // the name just before that was opened: `read` is what has run.
  bool running_file_unchanged(const FileStamp& read);
  // Whoever looks for it can't tell what has become of it.
  bool running_file_is_away() const;
  // For the running one, and for those that were owed.
  void keep(const std::string& name, bool failed, JobEntry::State state);
  void remove(const std::string& name);

 private:
  bool can_be_taken(const std::string& name);
  void restart_wait(JobEntry& entry, const FileStamp& stamp);
  void look_again(JobEntry& entry, const FileStamp& stamp);
  void note_wait(JobEntry& entry, bool in_vain);

  std::string folder_;
  int32_t wait_ = 0;
  std::unique_ptr<platform::FilesBeingWritten> being_written_ =
      std::make_unique<platform::FilesBeingWritten>();
  bool has_seen_all_ = false;  // what it finds from then on has just come
  std::map<std::string, JobEntry> entries_;
  std::vector<std::pair<std::string, Obstacle>> stuck_;
  std::vector<JobEntry> owed_;
  JobEntry* running_ = nullptr;
};

}  // namespace rip::plugin::spool
