// The objects of a plate by where they lie, for finding the uppermost of those in some place.
#pragma once

#include <algorithm>
#include <vector>

#include "core/geometry/pixel_box.h"

namespace rip {

// Squares that are coarse enough for pages of any size.
class PageSquares {
 public:
  static constexpr int32_t kSide = 64;

  explicit PageSquares(const pixel_box& page)
      : page_(page), square_(std::max({page.x2 - page.x1, page.y2 - page.y1, 0}) / kSide + 1) {}

  // Those that a box on the page touches, as pixels of a small page.
  pixel_box under(const pixel_box& box) const {
    return {(box.x1 - page_.x1) / square_, (box.y1 - page_.y1) / square_,
            (box.x2 - page_.x1) / square_, (box.y2 - page_.y1) / square_};
  }

 private:
  pixel_box page_;
  int32_t square_;
};

class PlateObjects {
 public:
  // In their order.
  void add(const pixel_box& squares, uint32_t object) {
    constexpr int64_t kMostSquares = 16;
    if ((int64_t{squares.x2} - squares.x1 + 1) * (squares.y2 - squares.y1 + 1) > kMostSquares)
      return large_.push_back(object);
    small_.resize(size_t{PageSquares::kSide} * PageSquares::kSide);
    for_lists(squares, [object](std::vector<uint32_t>& objects) { objects.push_back(object); });
  }

  // The number of the last one in the squares that `is_there`, plus one; or 0.
  template <typename IsThere>
  uint32_t find_last(const pixel_box& squares, IsThere&& is_there) {
    uint32_t found = 0;
    auto look = [&](const std::vector<uint32_t>& objects) {
      for (size_t i = objects.size(); i-- > 0 && objects[i] >= found;) {
        if (is_there(objects[i])) found = objects[i] + 1;
      }
    };
    look(large_);
    if (!small_.empty()) for_lists(squares, look);
    return found;
  }

 private:
  template <typename Each>
  void for_lists(const pixel_box& squares, Each&& each) {
    for (int32_t y = squares.y1; y <= squares.y2; ++y) {
      for (int32_t x = squares.x1; x <= squares.x2; ++x)
        each(small_[size_t(y) * PageSquares::kSide + size_t(x)]);
    }
  }

  std::vector<uint32_t> large_;
  std::vector<std::vector<uint32_t>> small_;  // for each square
};

}  // namespace rip
