#include "core/separation/trapping/stroke_count.h"

#include <algorithm>
#include <cmath>

#include "core/geometry/tile_lattice.h"
#include "core/graphics/page_frame.h"

namespace rip {

void StrokeCount::add(int32_t y, int32_t x1, int32_t x2) {
  if (y != y_) {
    above_.swap(row_);
    if (y != y_ + 1) above_.clear();
    row_.clear();
    next_ = 0;
    y_ = y;
  }
  ++across_;
  inside_ += x2 - x1 + 1;
  down_ += x2 - x1 + 1;
  while (next_ < above_.size() && above_[next_].last < x1) ++next_;
  int64_t touched = 0;
  for (size_t i = next_; i < above_.size() && above_[i].first <= x2; ++i, ++touched) {
    down_ -= std::min(x2, above_[i].last) - std::max(x1, above_[i].first) + 1;
  }
  ends_ += std::abs(touched - 1);
  row_.push_back({x1, x2});
}

StrokeWidths::StrokeWidths(const StrokeCount& count, const pixel_box& box, bool is_whole,
                           int32_t across, int32_t down) {
  constexpr int32_t kFine = 4;  // as wide as so many traps
  const auto inside = double(count.inside()), gaps = pixels_in(box) - inside;
  const double narrower = is_whole ? inside : std::min(inside, gaps);
  const double length = std::max(std::hypot(count.across(), count.down()), 1.0);
  mean = narrower / length;  // of slanted ones, too
  // A square dot is as long as two, a letter as three, and no letter is as fine as most dots. Those
  // larger than the last size are seen one by one.
  constexpr double kDots = 2.35, kFineDots = 4, kFinest = .1 / 25.4,
                   kLargest = .3 / 25.4;  // inches
  constexpr int64_t kManyDots = 1000;
  const double size = mean / page_frame.resolution_x;
  are_dots = count.ends() > kManyDots && size < kLargest &&
             length < (size < kFinest ? kFineDots : kDots) * mean * double(count.ends());
  are_coarse = narrower >= double(count.across()) * kFine * across &&
               narrower >= double(count.down()) * kFine * down;
  are_thin = mean < kFine * std::max(across, down);
  constexpr int64_t kManyStrokes = 4, kFilled = 2;
  const auto is_crowd = [&](int64_t strokes, int64_t lines, int32_t trap) {
    return strokes >= kManyStrokes * lines && gaps < double(kFilled * strokes * trap);
  };
  are_engraved = !are_coarse && (is_crowd(count.across(), box.y2 - box.y1 + 1, across) ||
                                 is_crowd(count.down(), box.x2 - box.x1 + 1, down));
}

}  // namespace rip
