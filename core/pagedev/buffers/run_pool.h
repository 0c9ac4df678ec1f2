// How a run line gets through a device's write method: as four bytes, the offset of its first block
// in the pool that the writer has lent out for the call. So whatever a job writes to such a device
// leads nowhere.
#pragma once

#include <cstring>
#include <optional>
#include <utility>

#include "core/render/run_lines.h"

namespace rip {

class LentRunLine {
 public:
  explicit LentRunLine(const RunChain& line)
      : first_(line.first), before_(std::exchange(pool_, line.pool)) {}
  ~LentRunLine() { pool_ = before_; }
  LentRunLine(const LentRunLine&) = delete;
  LentRunLine& operator=(const LentRunLine&) = delete;

  // What is to be written.
  std::span<const uint8_t> bytes() const {
    return {reinterpret_cast<const uint8_t*>(&first_), sizeof first_};
  }

  // For the device; nothing unless the bytes are those of a whole line.
  static std::optional<RunChain> written(const uint8_t* data, int32_t size) {
    RunChain line = {pool_, 0};
    if (size == sizeof line.first) std::memcpy(&line.first, data, sizeof line.first);
    if (line.for_blocks([](uint32_t, std::span<const uint32_t>) { return true; })) return line;
    return {};
  }

 private:
  static inline std::span<uint32_t> pool_;
  uint32_t first_;
  std::span<uint32_t> before_;
};

}  // namespace rip
