// Takes the bands of a page buffer from top to bottom, while those that come next are read and
// decompressed on threads of their own.
#pragma once

#include <deque>
#include <vector>

#include "core/pagedev/buffers/band_source.h"
#include "platform/large_buffers.h"
#include "platform/threads.h"

namespace rip {

class BandsAhead {
 public:
  // What it works with. To make that anew would take as long as an easy page, so pages hand it on.
  struct Workshop {
    explicit Workshop(size_t threads) : size(threads), threads(threads) {}

    const size_t size;
    platform::LargeBuffers rasters;
    platform::TaskThreads threads;  // the last, so that it is the first to go
  };

  // The source outlives it.
  BandsAhead(const BandSource& source, Workshop& workshop, size_t most_in_use);
  ~BandsAhead();
  BandsAhead(const BandsAhead&) = delete;
  BandsAhead& operator=(const BandsAhead&) = delete;

  // The band where it was decompressed; empty for one that is left to PageBuffer::read_band. Those
  // up to `last` are expected to follow. The `in_use` answers before this one stay as they are.
  std::span<const uint8_t> take(int64_t band, int64_t last, size_t in_use);

 private:
  struct Band {
    uint8_t* raster = nullptr;  // none for a band that is left to the page buffer
    bool sound = false;
    std::future<void> decoded;
  };

  Band& place_of(int64_t number) { return ring_[size_t(number) % ring_.size()]; }
  void begin(int64_t number);
  uint8_t* finish(int64_t number);
  void release(uint8_t* raster);

  const BandSource& source_;
  Workshop& workshop_;
  std::vector<uint8_t*> free_;  // of the rasters; the last is the likeliest to be in the cache
  std::vector<Band> ring_;
  int64_t first_ = 0, end_ = 0;  // of the bands that are begun
  std::deque<uint8_t*> taken_;   // the newest last; null for one that was left to the page buffer
};

}  // namespace rip
