// Reads a page buffer from top to bottom, while the bands that come next are decompressed on
// threads of their own. The file itself is only touched by the caller's thread.
#pragma once

#include <vector>

#include "core/pagedev/buffers/page_buffer.h"
#include "platform/large_buffers.h"
#include "platform/threads.h"

namespace rip {

class BandsAhead {
 public:
  BandsAhead(PageBuffer& file, size_t threads);

  // As PageBuffer::read_band. The bands up to `last` are expected to follow.
  [[nodiscard]] DeviceError read(int64_t band, int64_t last, std::span<uint8_t> data);

 private:
  struct Band {
    std::span<uint8_t> raster;
    bool sound = false;
    std::future<void> decoded;  // none for a band that is left to the page buffer
  };

  Band& place_of(int64_t number) { return ring_[size_t(number) % ring_.size()]; }
  void begin(int64_t number);
  bool finish(int64_t number);

  PageBuffer& file_;
  platform::LargeBuffers coded_, rasters_;
  std::vector<Band> ring_;         // empty when threads would gain nothing
  int64_t first_ = 0, end_ = 0;    // of the bands in it
  platform::TaskThreads threads_;  // the last, so that it is the first to go
};

}  // namespace rip
