// Both kinds of hierarchy are read: the unified one, and one for each controller.
#include "platform/control_groups.h"

#include <algorithm>
#include <cstdint>
#include <fstream>
#include <string>

namespace rip::platform {

namespace {

using LimitIn = size_t (*)(const std::string& folder, bool unified);

// Goes from the process's own group up to the root, since a limit on a group above binds it as
// well, and keeps the least that `limit_in` answers.
size_t strictest(const std::string& controller, LimitIn limit_in) {
  std::ifstream groups("/proc/self/cgroup");
  size_t limit = SIZE_MAX;
  for (std::string line; std::getline(groups, line);) {
    // "hierarchy:controllers:/path"; the unified hierarchy has no controllers.
    const size_t first = line.find(':');
    const size_t second = first == std::string::npos ? first : line.find(':', first + 1);
    if (second == std::string::npos) continue;
    const std::string controllers = line.substr(first + 1, second - first - 1);
    const bool unified = controllers.empty();
    // The commas on both sides make whole names match: `cpu` is found in `cpu,cpuacct` but not in
    // `cpuset`.
    if (!unified && ("," + controllers + ",").find("," + controller + ",") == std::string::npos) {
      continue;
    }
    const std::string root = unified ? "/sys/fs/cgroup" : "/sys/fs/cgroup/" + controller;
    std::string group = line.substr(second + 1);
    while (!group.empty() && group.back() == '/') group.pop_back();
    // For `/a/b` this reads `/a/b`, `/a` and then the root itself, whose empty name ends the loop
    // only after its turn.
    for (;;) {
      limit = std::min(limit, limit_in(root + group, unified));
      if (group.empty()) break;
      group.resize(group.rfind('/') == std::string::npos ? 0 : group.rfind('/'));
    }
  }
  return limit;
}

// In both, "max" and a missing file are no limit.
size_t memory_in(const std::string& folder, bool unified) {
  std::ifstream file(folder + (unified ? "/memory.max" : "/memory.limit_in_bytes"));
  size_t bytes = 0;
  return file >> bytes ? bytes : SIZE_MAX;
}

size_t memory_left_in(const std::string& folder, bool unified) {
  const size_t limit = memory_in(folder, unified);
  size_t used = 0;
  std::ifstream usage(folder + (unified ? "/memory.current" : "/memory.usage_in_bytes"));
  if (limit == SIZE_MAX || !(usage >> used)) return SIZE_MAX;
  const std::string prefix = unified ? "" : "total_";  // that counts the groups below it as well
  std::ifstream statistics(folder + "/memory.stat");
  size_t files = 0, bytes = 0;
  for (std::string name; statistics >> name >> bytes;) {
    if (name == prefix + "active_file" || name == prefix + "inactive_file") files += bytes;
  }
  // With a limit of 1000, 900 used and 300 of that in files, 600 count as used and 400 are left.
  // The figures are read one after another and may not agree, so both minimums keep the
  // subtractions from wrapping below zero.
  used -= std::min(files, used);
  return limit - std::min(used, limit);
}

}  // namespace

size_t control_group_memory() {
  return strictest("memory", memory_in);
}

size_t control_group_memory_left() {
  return strictest("memory", memory_left_in);
}

size_t control_group_cores() {
  return strictest("cpu", [](const std::string& folder, bool unified) -> size_t {
    int64_t quota = 0, period = 0;
    // The unified file holds both numbers, the other only the quota, so its period is read apart.
    // `max` can't be read as a number and leaves the quota 0, which like -1 is no limit.
    std::ifstream(folder + (unified ? "/cpu.max" : "/cpu.cfs_quota_us")) >> quota >> period;
    if (!unified) std::ifstream(folder + "/cpu.cfs_period_us") >> period;
    // Rounds up: a quota of 150000 in a period of 100000 makes 2 cores.
    return quota > 0 && period > 0 ? size_t((quota + period - 1) / period) : SIZE_MAX;
  });
}

}  // namespace rip::platform
