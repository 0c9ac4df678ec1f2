// Reads a run-length page buffer as the blocks that were written to it, for whoever screens them.
#pragma once

#include "core/pagedev/buffers/page_buffer.h"

namespace rip {

// Where blocks are read to, and what has come of it.
struct band_descriptor {
  enum Outcome : int32_t { kLineGoesOn = 0, kLineComplete = 1, kFailed = 2 };

  std::span<uint32_t> pool;  // holds the buffers of all reads of a line; links count from it
  int32_t room = 0;          // words that the next read may take; it counts them down
  Outcome outcome = kLineComplete;
};

class RunLineSource {
 public:
  // The next line of the band, or as much of it as there is room for, from `place` of the pool on,
  // which is not its first word. Another band begins with its first line.
  [[nodiscard]] DeviceError read(PageBuffer& file, int64_t band, size_t place, band_descriptor& to);

 private:
  DeviceError read_blocks(size_t place, band_descriptor& to);

  RunBandReader reader_;
  int64_t band_ = -1;
  bool empty_ = false;
  size_t last_place_ = 0;  // of the last block, while its line goes on
};

}  // namespace rip
