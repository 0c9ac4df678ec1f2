// Reserving, committing and giving back address space, and how much memory there is.
#include "platform/address_space.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <limits>
#include <string>

namespace rip::platform {

namespace {

constexpr size_t kUnlimited = std::numeric_limits<size_t>::max();

// The number in a control group's file; "max" and a missing file are no limit.
size_t limit_in_file(const std::string& path) {
  std::ifstream file(path);
  size_t value = 0;
  return file >> value ? value : kUnlimited;
}

// The strictest limit of this process's control group and the groups around it.
size_t control_group_limit() {
  std::ifstream groups("/proc/self/cgroup");
  size_t limit = kUnlimited;
  for (std::string line; std::getline(groups, line);) {
    // "hierarchy:controllers:/path"; the unified hierarchy has no controllers.
    const size_t first = line.find(':');
    const size_t second = first == std::string::npos ? first : line.find(':', first + 1);
    if (second == std::string::npos) continue;
    const std::string controllers = line.substr(first + 1, second - first - 1);
    const bool unified = controllers.empty();
    if (!unified && controllers.find("memory") == std::string::npos) continue;
    const std::string root = unified ? "/sys/fs/cgroup" : "/sys/fs/cgroup/memory";
    const std::string name = unified ? "/memory.max" : "/memory.limit_in_bytes";
    std::string group = line.substr(second + 1);
    while (!group.empty() && group.back() == '/') group.pop_back();
    for (;;) {
      limit = std::min(limit, limit_in_file(root + group + name));
      if (group.empty()) break;
      group.resize(group.rfind('/') == std::string::npos ? 0 : group.rfind('/'));
    }
  }
  return limit;
}

}  // namespace

size_t page_size() {
  static const size_t size = static_cast<size_t>(sysconf(_SC_PAGESIZE));
  return size;
}

Error reserve_address_space(size_t size, void*& base) {
  base = nullptr;
  if (size == 0) return Error::invalid;
  void* range = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (range == MAP_FAILED) return error_from_errno(errno);
  base = range;
  return Error::none;
}

void release_address_space(void* base, size_t size) {
  if (base) munmap(base, size);
}

Error commit_pages(void* base, size_t size) {
  if (size == 0) return Error::none;
  return mprotect(base, size, PROT_READ | PROT_WRITE) == 0 ? Error::none : error_from_errno(errno);
}

// The pages stay accessible: taking that away as well would split the range into more mappings than
// the system allows a process when small pieces come and go.
void decommit_pages(void* base, size_t size) {
  if (size != 0) madvise(base, size, MADV_DONTNEED);
}

size_t memory_limit() {
  const size_t machine = static_cast<size_t>(sysconf(_SC_PHYS_PAGES)) * page_size();
  return std::min(machine, control_group_limit());
}

}  // namespace rip::platform
