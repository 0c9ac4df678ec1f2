// How many strokes the pixels of a drawing make, and how wide these and the gaps between them are.
#pragma once

#include <cstdint>
#include <vector>

#include "core/geometry/pixel_box.h"

namespace rip {

class StrokeCount {
 public:
  // A run of pixels. They come row by row, and each row from the left.
  void add(int32_t y, int32_t x1, int32_t x2);
  int64_t across() const { return across_; }
  // Of runs down the page: lines that go across it have next to none in their rows.
  int64_t down() const { return down_; }
  int64_t inside() const { return inside_; }  // pixels
  // Where a stroke or a gap ends: once in a line, for each dot, and for each gap within a tone.
  int64_t ends() const { return ends_; }

 private:
  struct Run {
    int32_t first, last;
  };

  std::vector<Run> above_, row_;
  size_t next_ = 0;  // the first above that the next run may touch
  int32_t y_ = -2;
  int64_t across_ = 0, down_ = 0, inside_ = 0, ends_ = 0;
};

struct StrokeWidths {
  // Within that box, beside traps of so many pixels across and down. Of what `is_whole` only the
  // strokes count.
  StrokeWidths(const StrokeCount& count, const pixel_box& box, bool is_whole, int32_t across,
               int32_t down);

  double mean;        // of the strokes or their gaps, whichever are narrower
  bool are_coarse;    // the whole trap leaves most of them
  bool are_thin;      // or little
  bool are_engraved;  // lettering has fewer, and larger gaps
  bool are_dots;      // hardly longer than wide, as of a dithered picture
};

}  // namespace rip
