// A file under %tmp% for what does not fit into memory. It is written on the interpreter's thread
// and may be read on any, since reading goes past the device layer.
#pragma once

#include <span>
#include <string>

#include "platform/files.h"

namespace rip {

class PagingFile {
 public:
  PagingFile() = default;
  ~PagingFile() { remove(); }
  PagingFile(const PagingFile&) = delete;
  PagingFile& operator=(const PagingFile&) = delete;

  // Makes the file when there is none; `page` goes into its name. False, and no error, without
  // %tmp% or without room there.
  [[nodiscard]] bool append(std::span<const uint8_t> bytes, uint32_t page, int64_t& position);
  [[nodiscard]] bool read(int64_t position, std::span<uint8_t> bytes) const;
  void remove();

 private:
  bool create(uint32_t page);

  platform::File file_;
  std::string path_;
  int64_t size_ = 0;
};

// Those that a run has left which was killed.
void delete_stale_paging_files(const std::string& folder);

}  // namespace rip
