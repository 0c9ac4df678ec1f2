// One channel: a spool folder that is watched, and the two folders that its files go to.
#pragma once

#include <string>
#include <vector>

#include "plugins/spool/job_table.h"
#include "plugins/spool/spool_config.h"
#include "plugins/support/messages.h"

namespace rip::plugin::spool {

class SpoolChannel;

// What all channels share.
struct Spooler {
  PluginContext& context;
  PfiMessageBuffer& messages;
  EndedFiles ended_files;
  std::vector<SpoolChannel*> open_channels = {};

  // Marks the channel whose file is the first of all. None is while one that came earlier is ready
  // in a moment: a letter's sheets may lie in several folders, one for each tray.
  void spool_select_next();
};

enum FolderRole { kSpoolFolder, kErrorFolder, kCompleteFolder };
constexpr FolderRole kRoles[] = {kSpoolFolder, kErrorFolder, kCompleteFolder};

// How far the opening of a channel has come. It lies in the words that the call keeps for the
// plug-in.
struct Opening {
  int64_t step;
  int64_t spare;
  int64_t restart;  // with a table made anew
  int64_t checks;   // a bit for each of the other two folders, 1 << role
};

struct EndedJob {
  std::string file;   // its name
  std::string place;  // the path where it is now; empty when it is deleted
  bool stays = false;
};

class SpoolChannel {
 public:
  enum class Progress { going_on, open, refused };

  SpoolChannel(Spooler& spooler, ChannelBlock& block) : spooler_(spooler), block_(block) {}

  // Each call has at most one thing to say to the operator.
  Progress continue_opening(Opening& opening);
  // What these changed keys need; false for values that no channel can run with.
  bool plan_change(std::span<const int32_t> keys, Opening& opening) const;

  bool serve();  // scans when it is time, and hands over what it can of the job's text
  bool begin_job();
  const EndedJob& end_job(bool failed, bool without_page, const FpFileInfo* read);

  ChannelBlock& block() { return block_; }
  const JobEntry* candidate() const { return table_.candidate(); }
  const JobTable& table() const { return table_; }
  // It scans no more, until all its folders can be used again.
  bool is_halted() const;
  int32_t usual_wait() const { return config().scan + config().size_wait; }

 private:
  enum class FolderState { usable, unwritable, missing, unchecked };

  SpoolConfig& config() const { return *static_cast<SpoolConfig*>(block_.parameters); }
  const char* folder_setting(FolderRole role) const;
  std::string folder(FolderRole role) const;  // ends in a separator
  bool uses(const std::string& path) const;
  uint32_t now() const;

  bool folders_are_sound();
  void start_anew();
  void create_missing_folder(FolderRole role);
  Progress ask_about_files(Opening& opening);
  void check_again(FolderRole role);
  FolderState look_at(FolderRole role) const;
  bool spool_check_folder(FolderRole role, bool is_opening = false);
  void report_files_in(FolderRole role);
  bool spool_scan_folder();
  void report_stuck_files();
  // Both answer where it is then.
  std::string take_file_away(const std::string& name, bool failed);
  std::string finish_file(const std::string& name, bool failed, bool in_vain = false);
  void note_before_move(const std::string& name, bool failed);
  bool lacks_room(const std::string& name, bool failed) const;
  void note_ended_files();

  Spooler& spooler_;
  ChannelBlock& block_;
  FolderState states_[3] = {FolderState::unchecked, FolderState::unchecked, FolderState::unchecked};
  bool reported_[3] = {};  // that files lie there already
  JobTable table_;
  JobTable previous_;  // of the folder that the operator may want back
  uint32_t last_scan_ = 0, scan_took_ = 0;
  std::string text_;  // of the job, as far as the program doesn't have it yet
  EndedJob ended_;    // the last
};

}  // namespace rip::plugin::spool
