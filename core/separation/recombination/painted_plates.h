// Where each plate has painted, in squares that are coarse enough for pages of any size.
#pragma once

#include <algorithm>
#include <vector>

#include "core/geometry/pixel_box.h"
#include "core/separation/recombination/joined_inks.h"

namespace rip {

// Lays 64 by 64 squares over the page and keeps for each the set of plates added there. A query
// unites the sets of all squares that a box touches, so it can name a plate that painted only
// nearby, but misses none that was added within the page.
class PaintedPlates {
 public:
  // The longer side sets the square: 6400 pixels give 6400 / 64 + 1 = 101, and 6400 / 101 = 63 is
  // the last index. The 1 also prevents division by zero.
  explicit PaintedPlates(const pixel_box& page)
      : page_(page),
        square_(std::max({page.x2 - page.x1, page.y2 - page.y1, 0}) / kSide + 1),
        plates_(size_t{kSide} * kSide) {}

  // All that may have.
  PlateSet within(const pixel_box& box) const {
    PlateSet plates = 0;
    for_squares(box, [&](size_t at) { plates |= plates_[at]; });
    return plates;
  }
  void add(const pixel_box& box, PlateSet plates) {
    for_squares(box, [&](size_t at) { plates_[at] |= plates; });
  }

 private:
  static constexpr int32_t kSide = 64;

  template <typename Each>
  void for_squares(const pixel_box& box, Each&& each) const {
    pixel_box seen;
    if (!intersect(box, page_, seen)) return;
    for (int32_t y = (seen.y1 - page_.y1) / square_; y <= (seen.y2 - page_.y1) / square_; ++y) {
      for (int32_t x = (seen.x1 - page_.x1) / square_; x <= (seen.x2 - page_.x1) / square_; ++x)
        each(size_t(y) * kSide + size_t(x));
    }
  }

  pixel_box page_;
  int32_t square_;
  std::vector<PlateSet> plates_;
};

}  // namespace rip
