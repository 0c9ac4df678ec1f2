// A folder's names without regard to case.
//
// Whoever makes a file asks for its name first. A job that makes thousands in one folder would have
// all of it read for each, so the names of a large folder are kept, and the system tells what
// anybody changes there. Where it can't, as on a network, the folder is read each time.
#include "platform/folder_names.h"

#include <linux/magic.h>
#include <strings.h>
#include <sys/inotify.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <set>
#include <string_view>
#include <utility>

#include "platform/files.h"

namespace rip::platform {
namespace {

constexpr size_t kManyNames = 200;  // fewer are soon read
constexpr uint32_t kAppears = IN_CREATE | IN_MOVED_TO, kVanishes = IN_DELETE | IN_MOVED_FROM;

std::string without_case(std::string_view name) {
  std::string lower(name);
  std::ranges::transform(lower, lower.begin(),
                         [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
  return lower;
}

bool tells_of_all_changes(const std::string& folder) {
  struct statfs status;
  if (statfs(folder.c_str(), &status) != 0) return false;
  const auto kind = static_cast<uint32_t>(status.f_type);
  return kind == EXT4_SUPER_MAGIC || kind == XFS_SUPER_MAGIC || kind == BTRFS_SUPER_MAGIC ||
         kind == TMPFS_MAGIC || kind == OVERLAYFS_SUPER_MAGIC || kind == F2FS_SUPER_MAGIC;
}

// Of one large folder.
class FolderNames {
 public:
  bool is_of(const FileInfo& folder) const {
    return changes_ >= 0 && folder.device == device_ && folder.identity == identity_;
  }

  void load(const std::string& folder, const FileInfo& info) {
    forget();
    if (!tells_of_all_changes(folder)) return;
    device_ = info.device;
    identity_ = info.identity;
    changes_ = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    // Before the folder is read, so that nothing is missed.
    constexpr uint32_t kAll = kAppears | kVanishes | IN_ONLYDIR;
    const bool is_watched =
        changes_ >= 0 && inotify_add_watch(changes_, folder.c_str(), kAll) >= 0 &&
        list_folder(folder, [&](std::string_view name) { add(name); }) == Error::none;
    if (!is_watched) forget();
  }

  // False when the names are lost.
  bool catch_up() {
    alignas(inotify_event) char events[16 << 10];
    for (ssize_t size; (size = read(changes_, events, sizeof events)) > 0;) {
      for (ssize_t at = 0; at < size;) {
        const auto& event = *reinterpret_cast<const inotify_event*>(events + at);
        at += ssize_t(sizeof event) + event.len;
        if (event.mask & (IN_Q_OVERFLOW | IN_IGNORED | IN_UNMOUNT)) return forget(), false;
        const std::string name(event.len > 0 ? event.name : "");
        if (event.mask & kAppears) add(name);
        if (event.mask & kVanishes) names_.erase({without_case(name), name});
      }
    }
    return true;
  }

  bool find(const std::string& name, std::string& found) const {
    const std::string lower = without_case(name);
    const auto first = names_.lower_bound({lower, {}});
    if (first == names_.end() || first->first != lower) return false;
    found = first->second;
    return true;
  }

 private:
  void add(std::string_view name) { names_.emplace(without_case(name), name); }
  void forget() {
    if (changes_ >= 0) close(std::exchange(changes_, -1));
    names_.clear();
  }

  std::set<std::pair<std::string, std::string>> names_;  // each behind its form without case
  uint64_t device_ = 0, identity_ = 0;
  int changes_ = -1;
};

// For jobs that go to and fro between some.
struct Kept {
  std::mutex mutex;
  std::array<FolderNames, 4> folders;
  size_t next = 0;
};
Kept& kept = *new Kept;

}  // namespace

bool find_without_case(const std::string& folder, const std::string& name, std::string& found) {
  FileInfo info;
  if (stat_path(folder, info) != Error::none) return false;
  {
    const std::scoped_lock lock(kept.mutex);
    for (FolderNames& names : kept.folders) {
      if (names.is_of(info) && names.catch_up()) return names.find(name, found);
    }
  }
  size_t count = 0;
  std::string first;
  const Error error = list_folder(folder, [&](std::string_view other) {
    ++count;
    if (other.size() != name.size() || (!first.empty() && other > first)) return;
    if (strncasecmp(other.data(), name.data(), name.size()) == 0) first = other;
  });
  if (count >= kManyNames) {
    const std::scoped_lock lock(kept.mutex);
    kept.folders[kept.next++ % kept.folders.size()].load(folder, info);
  }
  if (error != Error::none || first.empty()) return false;
  found = first;
  return true;
}

}  // namespace rip::platform
