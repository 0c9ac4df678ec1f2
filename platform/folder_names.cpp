// A folder's names without regard to case.
//
// Whoever makes a file asks for its name first. A job that makes thousands in one folder would have
// all of it read for each, so the names of a large folder are kept, and the system tells what
// anybody changes there. Where it can't, as on a network, the folder is read each time.
#include "platform/folder_names.h"

#include <strings.h>
#include <sys/inotify.h>

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <set>
#include <string_view>
#include <utility>

#include "platform/files.h"
#include "platform/folder_watch.h"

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

// Of one large folder.
class FolderNames {
 public:
  bool is_of(const FileInfo& folder) const { return changes_.is_of(folder); }

  void load(const std::string& folder, const FileInfo& info) {
    names_.clear();
    // Watched before it is read, so that nothing is missed.
    const bool is_known =
        FolderWatch::hears_all(folder) && changes_.start(folder, info, kAppears | kVanishes) &&
        list_folder(folder, [&](std::string_view name) { add(name); }) == Error::none;
    if (!is_known) changes_.stop();
  }

  // False when the names are lost.
  bool catch_up() {
    return changes_.catch_up([&](uint32_t event, const std::string& name) {
      if (event & kAppears) add(name);
      if (event & kVanishes) names_.erase({without_case(name), name});
    });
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

  std::set<std::pair<std::string, std::string>> names_;  // each behind its form without case
  FolderWatch changes_;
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
