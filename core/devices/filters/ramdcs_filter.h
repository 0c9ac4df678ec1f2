// Line work that is held in memory as rectangles and masks, and the filter that gives it row by row
// as the runs of an image of type 10.
#pragma once

#include <cstdint>

#include "memory/growing_array.h"

namespace rip {

// Later elements lie over earlier ones. While it lives, new ramdcs filters read it.
class LineWork {
 public:
  struct Element {
    int64_t x1, y1, x2, y2;  // lines count from the top, and the ends are excluded
    uint8_t level;
    size_t mask = 0, mask_end = 0;  // among `masks`: rows of bits, each beginning a byte
    bool has_mask = false;
  };

  LineWork(int32_t width, int32_t height);
  ~LineWork();
  LineWork(const LineWork&) = delete;
  LineWork& operator=(const LineWork&) = delete;

  const int32_t width, height;
  const uint32_t serial;
  GrowingArray<Element, 8> elements;
  GrowingArray<uint8_t, 8> masks;

 private:
  const LineWork* outer_;
};

}  // namespace rip
