// Reads a page buffer from top to bottom, while the bands that come next are decompressed on
// threads of their own. The file itself is only touched by the caller's thread.
#pragma once

#include <deque>
#include <vector>

#include "core/pagedev/buffers/page_buffer.h"
#include "platform/large_buffers.h"
#include "platform/threads.h"

namespace rip {

class BandsAhead {
 public:
  // What it works with. To make that anew would take as long as an easy page, so pages hand it on.
  struct Workshop {
    explicit Workshop(size_t threads) : size(threads), threads(threads) {}

    const size_t size;
    platform::LargeBuffers coded, rasters;
    platform::TaskThreads threads;  // the last, so that it is the first to go
  };

  BandsAhead(PageBuffer& file, Workshop& workshop, size_t most_in_use);
  ~BandsAhead();
  BandsAhead(const BandsAhead&) = delete;
  BandsAhead& operator=(const BandsAhead&) = delete;

  // The band where it was decompressed; empty for one that is left to PageBuffer::read_band. Those
  // up to `last` are expected to follow. The `in_use` answers before this one stay as they are.
  std::span<const uint8_t> take(int64_t band, int64_t last, size_t in_use);

 private:
  struct Band {
    std::span<uint8_t> raster;  // empty for a band that is left to the page buffer
    bool sound = false;
    std::future<void> decoded;
  };

  Band& place_of(int64_t number) { return ring_[size_t(number) % ring_.size()]; }
  void begin(int64_t number);
  std::span<uint8_t> finish(int64_t number);
  void release(std::span<uint8_t> raster);

  PageBuffer& file_;
  Workshop& workshop_;
  std::vector<uint8_t*> free_;  // of the rasters; the last is the likeliest to be in the cache
  std::deque<std::span<uint8_t>> taken_;  // the oldest first
  std::vector<Band> ring_;                // empty when threads would gain nothing
  int64_t first_ = 0, end_ = 0;           // of the bands in it
};

}  // namespace rip
