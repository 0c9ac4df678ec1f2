// A channel at work: scans, jobs and their ends.
#include "plugins/spool/spool_channel.h"

#include <algorithm>

#include "plugins/spool/disposal.h"
#include "plugins/spool/job_text.h"
#include "plugins/support/channel_ring.h"
#include "plugins/support/host_records.h"

namespace rip::plugin::spool {

void Spooler::spool_select_next() {
  SpoolChannel* chosen = nullptr;
  const JobEntry* first = nullptr;
  for (SpoolChannel* channel : open_channels) {
    ChannelBlock& block = channel->block();
    if (!(block.flags & ChannelBlock::kJobTaken)) block.job_waiting = 0;
    const JobEntry* entry = block.flags & ChannelBlock::kStopping ? nullptr : channel->candidate();
    if (!entry || (first && !comes_before(*entry, *first))) continue;
    chosen = channel;
    first = entry;
  }
  const auto is_behind = [&](const SpoolChannel* channel) {
    return !channel->is_halted() && channel->usual_wait() <= chosen->usual_wait() &&
           channel->table().expects_before(*first);
  };
  if (chosen && std::ranges::none_of(open_channels, is_behind)) chosen->block().job_waiting = -1;
}

const char* SpoolChannel::folder_setting(FolderRole role) const {
  const SpoolConfig& all = config();
  return role == kSpoolFolder ? all.folder
                              : (role == kErrorFolder ? all.error_folder : all.complete_folder);
}

std::string SpoolChannel::folder(FolderRole role) const {
  std::string path = folder_setting(role);
  if (!path.starts_with('/')) path.insert(0, spooler_.context.data_folder);
  return path.ends_with('/') ? path : path + '/';
}

bool SpoolChannel::uses(const std::string& path) const {
  return std::ranges::any_of(kRoles,
                             [&](FolderRole role) { return is_same_folder(path, folder(role)); });
}

uint32_t SpoolChannel::now() const {
  return __atomic_load_n(spooler_.context.milliseconds, __ATOMIC_RELAXED);
}

bool SpoolChannel::spool_scan_folder() {
  std::optional<std::vector<FileFacts>> files = files_in(folder(kSpoolFolder));
  if (files && spool_give_back(folder(kSpoolFolder), *files))
    files = files_in(folder(kSpoolFolder));
  if (!files) {
    states_[kSpoolFolder] = FolderState::unchecked;  // so that the operator hears of it
    table_.forget_waiting();
    return false;
  }
  const Exclusions exclusions(config());
  std::erase_if(*files, [&](const FileFacts& file) { return exclusions.excludes(file.name); });
  const int32_t scan = std::max(config().scan, 1);
  table_.configure(folder(kSpoolFolder), (config().size_wait + scan - 1) / scan);
  const bool found = table_.update(std::move(*files));
  for (const JobEntry& job : table_.take_owed()) {
    // Another try would only be reported as one more failure.
    if (lacks_room(job.name, job.failed)) {
      table_.keep(job.name, job.failed, JobEntry::State::owed);
    } else {
      finish_file(job.name, job.failed);
    }
  }
  report_stuck_files();
  return found;
}

void SpoolChannel::note_ended_files() {
  spooler_.ended_files.set(folder(kSpoolFolder), table_.ended_files());
}

void SpoolChannel::report_stuck_files() {
  for (const auto& [name, obstacle] : table_.take_stuck()) {
    const std::string path = folder(kSpoolFolder) + name;
    const auto uses_it = [&](const SpoolChannel* channel) { return channel->uses(path); };
    if (std::ranges::any_of(spooler_.open_channels, uses_it)) continue;
    spooler_.messages.print(
        host_format("Spool folder Input Plugin: Can't take %s: "
                    "%(%|it may not be read%|it is empty%|a program still has it open for writing%|"
                    "it is a folder%) \n",
                    int32_t(obstacle), path));
  }
}

bool SpoolChannel::serve() {
  // The program asks once a second, by a clock that may be a tick ahead of this one.
  constexpr uint32_t kTick = 20;
  // A look at tens of thousands of files takes long. While others are ready, most of the time is
  // theirs.
  const uint32_t pause = candidate() ? 10 * scan_took_ : 0;
  if (now() - last_scan_ + kTick >= std::max(uint32_t(config().scan) * 1000, pause)) {
    last_scan_ = now();
    if (spool_check_folder(kSpoolFolder) && spool_check_folder(kErrorFolder) &&
        spool_check_folder(kCompleteFolder)) {
      spool_scan_folder();
    }
    scan_took_ = now() - last_scan_;
    note_ended_files();
  }
  spooler_.spool_select_next();
  if (text_.empty()) return true;

  constexpr int64_t kLargestPiece = 1024;
  const std::span<uint8_t> room = ring_window(block_.ring, kLargestPiece);
  if (room.empty()) return true;
  const size_t count = std::min(room.size(), text_.size());
  std::copy_n(text_.begin(), count, room.begin());
  text_.erase(0, count);
  if (text_.empty()) block_.job_result = ChannelBlock::kJobComplete;
  return ring_commit(block_.ring, int64_t(count));
}

bool SpoolChannel::begin_job() {
  if (!table_.begin_job()) return false;
  text_ = spool_job_text(folder(kSpoolFolder), table_.running()->name);
  if (text_.empty()) block_.job_result = ChannelBlock::kJobFailed;
  return true;
}

std::string SpoolChannel::take_file_away(const std::string& name, bool failed) {
  PfiMessageBuffer& messages = spooler_.messages;
  const JobFile file = {folder(kSpoolFolder), name, table_.stamp_of(name),
                        config().group_tiffit != 0};
  if (failed ? config().delete_failed : config().delete_complete) {
    return spool_delete_file(messages, file) ? "" : file.folder + file.name;
  }
  const FolderRole role = failed ? kErrorFolder : kCompleteFolder;
  create_missing_folder(role);
  return (spool_move_file(messages, file, folder(role)) ? folder(role) : file.folder) + file.name;
}

bool SpoolChannel::lacks_room(const std::string& name, bool failed) const {
  const bool is_deleted = failed ? config().delete_failed : config().delete_complete;
  const FolderRole role = failed ? kErrorFolder : kCompleteFolder;
  return !is_deleted && !has_room_for(folder(kSpoolFolder) + name, folder(role));
}

std::string SpoolChannel::finish_file(const std::string& name, bool failed, bool in_vain) {
  const std::string path = folder(kSpoolFolder) + name;
  if (failed && may_be_read(path) && !spool_known_format(path)) {
    spooler_.messages.print(host_format("Spool folder Input Plugin: Ignoring %s \n", name));
    // At the next start its pages would come once more, and a font that it has installed would take
    // a newer one's place.
    table_.keep(name, failed, in_vain ? JobEntry::State::ignored : JobEntry::State::kept);
    return path;
  }
  const std::string place = take_file_away(name, failed);
  if (place != path) {
    table_.remove(name);
    return place;
  }
  JobEntry::State state = lacks_room(name, failed) ? JobEntry::State::owed : JobEntry::State::kept;
  for (FolderRole role : kRoles) {
    if (look_at(role) == FolderState::usable) continue;
    states_[role] = FolderState::unchecked;
    state = JobEntry::State::owed;
  }
  table_.keep(name, failed, state);
  return place;
}

// On its way to another disk it is copied. A program that ends meanwhile must not run it again.
void SpoolChannel::note_before_move(const std::string& name, bool failed) {
  if (failed ? config().delete_failed : config().delete_complete) return;
  table_.keep(name, failed, JobEntry::State::owed);
  note_ended_files();
}

const EndedJob& SpoolChannel::end_job(bool failed, bool without_page, const FpFileInfo* read) {
  text_.clear();
  ended_ = {};
  if (const JobEntry* job = table_.running()) {
    const std::string name = job->name, path = folder(kSpoolFolder) + name;
    ended_.file = name;
    const bool in_vain = failed && without_page;
    // Any text may run to its end as a program: one in braces is a single procedure.
    failed = failed || (without_page && !spool_known_format(path));
    if (table_.running_file_is_away()) {
      table_.keep(name, failed, JobEntry::State::owed);
      ended_.place = path;
    } else if (table_.running_file_unchanged(read ? stamp_of(*read) : job->stamp)) {
      note_before_move(name, failed);
      ended_.place = finish_file(name, failed, in_vain);
    } else if (is_file(path)) {
      ended_.place = path;
    }
    ended_.stays = ended_.place == path;
    note_ended_files();
  }
  spooler_.spool_select_next();
  return ended_;
}

}  // namespace rip::plugin::spool
