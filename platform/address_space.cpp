// Reserving, committing and giving back address space, and how much memory there is.
#include "platform/address_space.h"

#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <memory>
#include <string>

#include "platform/control_groups.h"

namespace rip::platform {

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

void prefer_large_pages(void* start, size_t size) {
  if (std::align(page_size(), page_size(), start, size)) {
    madvise(start, size - size % page_size(), MADV_HUGEPAGE);
  }
}

size_t memory_limit() {
  const size_t machine = static_cast<size_t>(sysconf(_SC_PHYS_PAGES)) * page_size();
  // Of this limit the heap, threads and libraries take their part as well, and more than they fill.
  rlimit addresses = {RLIM_INFINITY, RLIM_INFINITY};
  getrlimit(RLIMIT_AS, &addresses);
  return std::min({machine, control_group_memory(), static_cast<size_t>(addresses.rlim_cur / 2)});
}

size_t memory_left() {
  std::ifstream file("/proc/meminfo");
  size_t available = SIZE_MAX, swap = 0, kilobytes = 0;
  for (std::string name, rest; file >> name >> kilobytes; std::getline(file, rest)) {
    if (name == "MemAvailable:") available = kilobytes * 1024;
    if (name == "SwapFree:") swap = kilobytes * 1024;
  }
  const size_t left = std::min(available, control_group_memory_left());
  return left + std::min(swap, SIZE_MAX - left);
}

}  // namespace rip::platform
