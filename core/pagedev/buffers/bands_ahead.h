// Reads a page buffer from top to bottom, while the bands that come next are decompressed on
// threads of their own. The file itself is only touched by the caller's thread.
#pragma once

#include <deque>
#include <future>
#include <vector>

#include "core/pagedev/buffers/page_buffer.h"

namespace rip {

class BandsAhead {
 public:
  BandsAhead(PageBuffer& file, size_t threads) : file_(file), threads_(threads) {}

  // As PageBuffer::read_band. The bands up to `last` are expected to follow.
  [[nodiscard]] DeviceError read(int64_t band, int64_t last, std::span<uint8_t> data);

 private:
  struct Band {
    int64_t number = 0;
    std::vector<uint8_t> coded, raster;
    std::future<bool> decoded;  // none for a band that is left to the page buffer
  };

  void begin(int64_t number);

  PageBuffer& file_;
  const size_t threads_;
  std::deque<Band> ahead_;
  std::vector<uint8_t> spare_;
};

}  // namespace rip
