// The files of one spool folder on their way to being jobs.
#include "plugins/spool/job_table.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <set>
#include <span>
#include <utility>

namespace rip::plugin::spool {
namespace {

using State = JobEntry::State;

// More files are found by later scans. Those that will never run as they are take no place, or
// enough of them would block the folder.
constexpr size_t kMostEntries = 254;
// Copying begins with an empty file, may pause, and may give the permissions last.
constexpr int32_t kScansToReport = 5, kScansOfPause = 60;

std::string letters_and_digits(std::string name) {
  std::erase_if(name, [](unsigned char c) { return c < 0x80 && !std::isalnum(c); });
  return name;
}

// In the order of some list: of bytes, or as most languages sort, where only letters and digits
// count.
bool came_as_listed(std::span<JobEntry*> files) {
  std::ranges::sort(files, {}, &JobEntry::name);
  if (std::ranges::is_sorted(files, {}, &JobEntry::arrived)) return true;
  std::vector<std::pair<std::string, int64_t>> listed;
  for (const JobEntry* file : files)
    listed.emplace_back(letters_and_digits(file->name), file->arrived);
  std::ranges::sort(listed);
  return std::ranges::is_sorted(listed, {}, &std::pair<std::string, int64_t>::second);
}

// What names have in common that differ in nothing but their numbers; empty without any.
std::string without_numbers(const std::string& name) {
  std::string common;
  for (char c : name) {
    const bool digit = c >= '0' && c <= '9';
    if (!digit || !common.ends_with('#')) common += digit ? '#' : c;
  }
  return common == name ? std::string() : common;
}

// What stands before the first number, and a mark for that; behind it there may be a title or a
// revision. Empty where a letter follows, as in a name that is a code.
std::string before_number(const std::string& name) {
  const size_t number = name.find_first_of("0123456789");
  if (number == name.npos) return {};
  const size_t end = name.find_first_not_of("0123456789", number);
  if (end != name.npos && std::isalpha(static_cast<unsigned char>(name[end]))) return {};
  return name.substr(0, number) + '#';
}

// Shells list page10 before page2, and so one `mv` brings them in. They change their places in the
// queue, which all others keep. What came in any other order was meant to, and of two nobody knows.
// Returns the files that have kept their places.
std::vector<JobEntry*> put_in_order_of_numbers(std::span<JobEntry* const> files,
                                               std::string (*kind_of)(const std::string& name)) {
  constexpr int64_t kOneMove = 1'000'000'000;  // nanoseconds between two files, at most
  std::vector<JobEntry*> others;
  std::map<std::string, std::vector<JobEntry*>> alike;
  for (JobEntry* file : files) {
    std::string kind = kind_of(file->name);
    (kind.empty() ? others : alike[std::move(kind)]).push_back(file);
  }
  for (auto& [kind, all] : alike) {
    std::ranges::sort(all, {}, &JobEntry::arrived);
    for (auto first = all.begin(), end = first; first != all.end(); first = end) {
      while (++end != all.end() && (*end)->arrived - end[-1]->arrived < kOneMove) {
      }
      std::vector<JobEntry*> moved(first, end);
      std::vector<int64_t> times;
      for (const JobEntry* file : moved) times.push_back(file->arrived);
      if (moved.size() < 3 || !came_as_listed(moved)) {
        others.insert(others.end(), moved.begin(), moved.end());
        continue;
      }
      std::ranges::sort(moved, [](const JobEntry* a, const JobEntry* b) {
        return strverscmp(a->name.c_str(), b->name.c_str()) < 0;
      });
      for (size_t i = 0; i < moved.size(); ++i) moved[i]->came = times[i];
    }
  }
  return others;
}

}  // namespace

bool comes_before(const JobEntry& a, const JobEntry& b) {
  // A program writes dozens of files between two ticks of the file system's clock.
  return a.came != b.came ? a.came < b.came : strverscmp(a.name.c_str(), b.name.c_str()) < 0;
}

void JobTable::configure(std::string folder, int32_t wait) {
  folder_ = std::move(folder);
  wait_ = wait;
  being_written_->watch(folder_);
}

bool JobTable::can_be_taken(const std::string& name) {
  return may_be_read(folder_ + name) && !being_written_->contains(name);
}

void JobTable::restart_wait(JobEntry& entry, const FileStamp& stamp) {
  entry.stamp = stamp;
  entry.scans_left = wait_;
  const bool ready = wait_ == 0 && stamp.size > 0 && can_be_taken(entry.name);
  entry.state = ready ? State::ready : State::waiting;
}

void JobTable::look_again(JobEntry& entry, const FileStamp& stamp) {
  if (entry.state == State::running) return;
  if (stamp != entry.stamp || stamp.size == 0) return restart_wait(entry, stamp);
  if (entry.state == State::owed) {
    entry.state = State::kept;
    owed_.push_back(entry);
  }
  if (entry.state != State::waiting || !can_be_taken(entry.name)) return;
  if (--entry.scans_left <= 0) entry.state = State::ready;
}

void JobTable::note_wait(JobEntry& entry, bool in_vain) {
  if (!in_vain) {
    entry.scans_in_vain = 0;
    entry.reported = false;
    return;
  }
  if (entry.reported || ++entry.scans_in_vain < wait_ + kScansToReport) return;
  const std::string path = folder_ + entry.name;
  const Obstacle obstacle = !is_file(path)                         ? Obstacle::is_folder
                            : entry.stamp.size == 0                ? Obstacle::empty
                            : !may_be_read(path)                   ? Obstacle::unreadable
                            : entry.scans_in_vain >= kScansOfPause ? Obstacle::being_written
                                                                   : Obstacle::none;
  if (obstacle == Obstacle::none) return;
  entry.reported = true;
  stuck_.emplace_back(entry.name, obstacle);
}

bool JobTable::update(std::vector<FileFacts> files) {
  std::set<std::string_view> there;
  for (const FileFacts& file : files) there.insert(file.name);
  const FolderIdentity here = identity_of(folder_).value_or(FolderIdentity());
  std::erase_if(entries_, [&](const auto& pair) {
    const JobEntry& entry = pair.second;
    // While a share is away, an empty folder stands in its place.
    const bool may_come_back = entry.has_run() && entry.home != here;
    return entry.state != State::running && !may_come_back && !there.contains(pair.first);
  });

  size_t places_taken = 0;
  std::vector<JobEntry> found;
  for (const FileFacts& file : files) {
    auto known = entries_.find(file.name);
    if (known == entries_.end()) {
      found.push_back({file.name, file.stamp, time_of_arrival(folder_ + file.name, has_seen_all_)});
      continue;
    }
    JobEntry& entry = known->second;
    ++entry.scans;
    const int32_t scans_before = entry.scans_left;
    const bool changed = file.stamp != entry.stamp;
    look_again(entry, file.stamp);
    const bool stuck = entry.state == State::waiting && entry.scans_left >= scans_before;
    places_taken += !entry.has_run() && !stuck;
    note_wait(entry, stuck && !changed);
  }

  if (!found.empty()) {
    std::vector<JobEntry*> new_files;  // there may be more than have places
    for (JobEntry& file : found) new_files.push_back(&file);
    for (auto& [name, entry] : entries_) {
      if (!entry.has_run() && entry.state != State::running) new_files.push_back(&entry);
    }
    const std::vector<JobEntry*> others = put_in_order_of_numbers(new_files, before_number);
    put_in_order_of_numbers(others, without_numbers);
  }
  std::ranges::sort(found, comes_before);
  const size_t places = kMostEntries - std::min(places_taken, kMostEntries);
  has_seen_all_ = has_seen_all_ || found.size() <= places;
  found.resize(std::min(found.size(), places));
  for (const JobEntry& entry : found) restart_wait(entries_[entry.name] = entry, entry.stamp);
  return std::ranges::any_of(found, [](const JobEntry& entry) { return entry.stamp.size > 0; });
}

const JobEntry* JobTable::candidate() const {
  const JobEntry* first = nullptr;
  for (const auto& [name, entry] : entries_) {
    if (entry.state == State::ready && (!first || comes_before(entry, *first))) first = &entry;
  }
  return first;
}

bool JobTable::expects_before(const JobEntry& entry) const {
  return std::ranges::any_of(entries_, [&](const auto& pair) {
    const JobEntry& other = pair.second;
    // Not for long, for it may grow for minutes; but a scan may have found it half written.
    return other.state == State::waiting && other.scans <= wait_ && comes_before(other, entry);
  });
}

bool JobTable::begin_job() {
  const JobEntry* first = running_ ? nullptr : candidate();
  if (!first) return false;
  running_ = &entries_.at(first->name);
  running_->state = State::running;
  running_->home = identity_of(folder_).value_or(FolderIdentity());
  return running_file_unchanged(running_->stamp);
}

bool JobTable::running_file_unchanged(const FileStamp& read) {
  const std::optional<FileFacts> now = facts_of(folder_ + running_->name);
  if (now && now->stamp == read) running_->stamp = read;
  if (now && now->stamp == running_->stamp) return true;
  if (now) {
    restart_wait(*running_, now->stamp);
    running_ = nullptr;
  } else {
    remove(running_->name);
  }
  return false;
}

bool JobTable::running_file_is_away() const {
  return !facts_of(folder_ + running_->name) && identity_of(folder_) != running_->home;
}

void JobTable::keep(const std::string& name, bool failed, State state) {
  JobEntry& entry = entries_.at(name);
  entry.state = state;
  entry.failed = failed;
  if (running_ == &entry) running_ = nullptr;
}

void JobTable::remove(const std::string& name) {
  const auto entry = entries_.find(name);
  if (running_ == &entry->second) running_ = nullptr;
  entries_.erase(entry);
}

void JobTable::take_over(const std::vector<EndedFile>& files) {
  for (const EndedFile& file : files) {
    entries_[file.name] = {.name = file.name,
                           .stamp = file.stamp,
                           .state = State::owed,
                           .home = file.home,
                           .failed = file.failed};
  }
}

std::vector<EndedFile> JobTable::ended_files() const {
  std::vector<EndedFile> files;
  for (const auto& [name, entry] : entries_) {
    if (entry.state != State::kept && entry.state != State::owed) continue;
    files.push_back({name, entry.stamp, entry.home, entry.failed});
  }
  return files;
}

void JobTable::forget_waiting() {
  std::erase_if(entries_, [](const auto& pair) {
    return pair.second.state == State::waiting || pair.second.state == State::ready;
  });
}

}  // namespace rip::plugin::spool
