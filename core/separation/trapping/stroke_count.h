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
  // How much of this is a tone of so many dots: pieces that are hardly longer than wide, or full of
  // gaps.
  int64_t in_dots(double longer, int64_t& dots) const;

 private:
  struct Run {
    int32_t first, last;
    uint32_t piece;
  };
  // What hangs together.
  struct Piece {
    uint32_t whole;  // the one that it has become a part of, or itself
    float across = 0, down = 0, inside = 0;
    float ends = 0;  // of strokes and gaps: one of a line, and one for each gap within a tone
  };
  uint32_t whole_of(uint32_t piece);

  std::vector<Run> above_, row_;
  size_t next_ = 0;  // the first above that the next run may touch
  int32_t y_ = -2;
  int64_t across_ = 0, down_ = 0, inside_ = 0;
  std::vector<Piece> pieces_;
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
