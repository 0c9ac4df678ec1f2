// Paging files. Each is locked while it is in use, so that programs may share a folder.
#include "core/devices/paging_file.h"

#include <cstdio>

#include "core/devices/builtin_devices.h"
#include "core/devices/wildcard.h"

namespace rip {

using platform::Error;

bool PagingFile::create(uint32_t page) {
  constexpr unsigned kMostTries = 256;
  constexpr unsigned kNew =
      platform::kRead | platform::kWrite | platform::kCreate | platform::kExclusive;
  std::string folder = os_device_folder(device_find("tmp"));
  if (folder.empty()) return false;
  static_cast<void>(platform::make_folder(folder));
  // Number 1 and page 0x1234 give "/P0001234.IMG": four digits for the number, then the low three
  // of the page. The mask keeps the name within its array.
  for (unsigned number = 1; number <= kMostTries; ++number) {
    char name[sizeof "/P0001001.IMG"];
    std::snprintf(name, sizeof name, "/P%04x%03X.IMG", number, page & 0xfff);
    Error error = platform::open_file(folder + name, kNew, file_);
    // Exclusive creation fails for a name that another program has, so the next number is tried.
    // Other errors would meet each number alike and end the search.
    if (error == Error::exists) continue;
    if (error != Error::none) return false;
    static_cast<void>(platform::lock_file(file_));
    path_ = folder + name;
    return true;
  }
  return false;
}

// The first 100 bytes get position 0 and the next ones 100. `size_` moves only after a complete
// write, so the next attempt writes over a failed one.
bool PagingFile::append(std::span<const uint8_t> bytes, uint32_t page, int64_t& position) {
  if (!file_.is_open() && !create(page)) return false;
  if (platform::write_at(file_, size_, bytes.data(), bytes.size()) != Error::none) return false;
  position = size_;
  size_ += static_cast<int64_t>(bytes.size());
  return true;
}

bool PagingFile::read(int64_t position, std::span<uint8_t> bytes) const {
  size_t got = 0;
  // A short read counts as failure.
  return platform::read_at(file_, position, bytes.data(), bytes.size(), got) == Error::none &&
         got == bytes.size();
}

void PagingFile::remove() {
  if (!file_.is_open()) return;
  static_cast<void>(platform::delete_file(path_));
  static_cast<void>(file_.close());
  // A later append then makes a new file and begins at 0 again.
  size_ = 0;
}

void delete_stale_paging_files(const std::string& folder) {
  static_cast<void>(platform::list_folder(folder, [&](std::string_view name) {
    std::string path = folder + "/" + std::string(name);
    platform::File file;
    // The lock decides: a file that another program still holds can't be locked and stays.
    if (wildcard_match("P???????.IMG", name) &&
        platform::open_file(path, platform::kRead, file) == Error::none &&
        platform::lock_file(file) == Error::none) {
      static_cast<void>(platform::delete_file(path));
    }
  }));
}

}  // namespace rip
