// The bytes of a token while it is read: on the native stack for all but long strings. Each scan
// has its own, since reading a file may run PostScript that scans as well.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "memory/mm.h"

namespace rip {

class TokenText {
 public:
  static constexpr size_t kLongest = 65535;

  // False with VMerror pending. Callers keep to kLongest.
  [[nodiscard]] bool append(int byte) {
    if (size_ == capacity_ && !grow()) return false;
    bytes_[size_++] = static_cast<char>(byte);
    return true;
  }
  // What can be added without growing, for those who then say how much they have written there.
  std::span<char> room() { return {bytes_ + size_, std::min(capacity_, kLongest) - size_}; }
  void added(size_t count) { size_ += count; }
  void clear() { size_ = 0; }
  size_t size() const { return size_; }
  std::string_view text() const { return {bytes_, size_}; }

 private:
  bool grow() {
    PoolArray<char> larger = pool_array<char>(mm_pool_temp, capacity_ * 2);
    if (!larger) return false;
    std::memcpy(larger.get(), bytes_, size_);
    grown_ = std::move(larger);
    bytes_ = grown_.get();
    capacity_ *= 2;
    return true;
  }

  size_t size_ = 0;
  size_t capacity_ = sizeof(inline_);
  char* bytes_ = inline_;
  PoolArray<char> grown_;
  char inline_[1024];
};

}  // namespace rip
