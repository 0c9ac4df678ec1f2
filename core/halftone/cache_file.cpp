// Whole files through the methods of the os device.
#include "core/halftone/cache_file.h"

#include <algorithm>
#include <utility>

#include "core/devices/device.h"

namespace rip {
namespace {

// Calls a method that moves bytes until all are moved.
template <typename Byte, typename Method>
bool move_all(Method method, int32_t handle, std::span<Byte> bytes) {
  // A method may move fewer bytes than asked, so the loop goes on with the rest.
  while (!bytes.empty()) {
    // Pieces of at most 16 MiB, so that the size fits in an int32_t.
    auto size = static_cast<int32_t>(std::min<size_t>(bytes.size(), 1 << 24));
    int32_t moved = method(device_list, handle, bytes.data(), size);
    // Moving nothing is a failure too: a file shorter than the span makes the read fail instead of
    // looping for ever.
    if (moved <= 0) return false;
    bytes = bytes.subspan(size_t(moved));
  }
  return true;
}

// Without a device list the handle is -1, which callers treat like a failed open.
int32_t open_file(const std::string& name, int32_t flags) {
  return device_list ? device_list->type->open_file(device_list, name.c_str(), flags) : -1;
}

}  // namespace

bool CacheFile::open(const std::string& name) {
  close();
  handle_ = open_file(name, kOpenRead);
  return handle_ >= 0;
}

// Needs an open() that succeeded, as the device list is used unchecked.
bool CacheFile::read(std::span<uint8_t> bytes) {
  return move_all(device_list->type->read_file, handle_, bytes);
}

void CacheFile::close() {
  // The handle is reset as it is passed on, so a second close does nothing.
  if (handle_ >= 0) device_list->type->close_file(device_list, std::exchange(handle_, -1));
}

bool cache_file_write(const std::string& name, std::span<const uint8_t> bytes) {
  int32_t handle = open_file(name, kOpenWrite | kOpenCreate | kOpenTruncate);
  if (handle < 0) return false;
  bool written = move_all(device_list->type->write_file, handle, bytes);
  // The close stands first in the condition so that it runs after a failed write too. If either
  // fails, the file is deleted and no partial one is left to be found.
  if (device_list->type->close_file(device_list, handle) >= 0 && written) return true;
  cache_file_delete(name);
  return false;
}

void cache_file_delete(const std::string& name) {
  device_list->type->delete_file(device_list, name.c_str());
}

std::vector<std::string> cache_files_matching(const std::string& pattern) {
  std::vector<std::string> names;
  void* list =
      device_list ? device_list->type->start_file_list(device_list, pattern.c_str()) : nullptr;
  if (!list) return names;
  const char* name;
  int32_t length;
  while (device_list->type->next_file_list(device_list, list, pattern.c_str(), &name, &length) ==
         1) {
    names.emplace_back(name, size_t(length));
  }
  device_list->type->end_file_list(device_list, list);
  // Sorted, so that the result doesn't depend on the order in which the device lists its files.
  std::ranges::sort(names);
  return names;
}

}  // namespace rip
