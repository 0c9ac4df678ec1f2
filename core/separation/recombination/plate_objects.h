// Where each plate has painted, in squares that are coarse enough for pages of any size.
#pragma once

#include <algorithm>
#include <vector>

#include "core/geometry/pixel_box.h"
#include "core/separation/recombination/joined_inks.h"

namespace rip {

class PageSquares {
 public:
  static constexpr int32_t kSide = 64;
  static constexpr size_t kCount = size_t{kSide} * kSide;

  explicit PageSquares(const pixel_box& page)
      : page_(page), square_(std::max({page.x2 - page.x1, page.y2 - page.y1, 0}) / kSide + 1) {}

  // Calls `each` with the number of every square that the box touches.
  template <typename Each>
  void for_squares(const pixel_box& box, Each&& each) const {
    pixel_box seen;
    if (!intersect(box, page_, seen)) return;
    for (int32_t y = (seen.y1 - page_.y1) / square_; y <= (seen.y2 - page_.y1) / square_; ++y) {
      for (int32_t x = (seen.x1 - page_.x1) / square_; x <= (seen.x2 - page_.x1) / square_; ++x)
        each(size_t(y) * kSide + size_t(x));
    }
  }

 private:
  pixel_box page_;
  int32_t square_;
};

// The objects of one plate, for finding the uppermost of those in some place.
class PlateObjects {
 public:
  // In their order.
  void add(const PageSquares& squares, const pixel_box& box, uint32_t object) {
    constexpr size_t kMostSquares = 16;
    size_t count = 0;
    squares.for_squares(box, [&](size_t) { ++count; });
    if (count > kMostSquares) return large_.push_back(object);
    small_.resize(PageSquares::kCount);
    squares.for_squares(box, [&](size_t at) { small_[at].push_back(object); });
  }

  // The number of the last one in the box that `is_there`, plus one; or 0.
  template <typename IsThere>
  uint32_t find_last(const PageSquares& squares, const pixel_box& box, IsThere&& is_there) const {
    uint32_t found = 0;
    auto look = [&](const std::vector<uint32_t>& objects) {
      for (size_t i = objects.size(); i-- > 0 && objects[i] >= found;) {
        if (is_there(objects[i])) found = objects[i] + 1;
      }
    };
    look(large_);
    if (!small_.empty()) squares.for_squares(box, [&](size_t at) { look(small_[at]); });
    return found;
  }

 private:
  std::vector<uint32_t> large_;
  std::vector<std::vector<uint32_t>> small_;  // for each square
};

}  // namespace rip
