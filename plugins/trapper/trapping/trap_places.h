// Where on a crowded page two that have a trap come close to each other. Lines that overprint may
// cross everywhere and have none, nor has what lies under a panel: nobody needs to look at the
// pixels there.
#pragma once

#include "plugins/trapper/primitives/viewport.h"

namespace rip::plugin::trapper {

class VeTrapPlaces {
 public:
  // What lies so many pixels from an edge may decide on its trap.
  VeTrapPlaces(VeVp& viewport, double reach);

  // Whether there may be one at this pixel.
  bool has_trap_at(GPS_point p) const { return has_trap_[index(column_of(p.x), row_of(p.y))]; }
  // The pixels of a part of the page that decide on its traps.
  GPS_shape pixels_in(const GPS_bounds& part) const;
  // What lies below this place in the stacking order doesn't show at these pixels of a row.
  int32_t lowest_shown_at(int32_t first, int32_t last, int32_t y) const {
    const auto row = lowest_shown_.begin() + ptrdiff_t(index(0, row_of(y)));
    return *std::min_element(row + column_of(first), row + column_of(last) + 1);
  }

 private:
  int32_t column_of(double x) const { return std::clamp(int32_t(x) / side_, 0, columns_ - 1); }
  int32_t row_of(double y) const { return std::clamp(int32_t(y) / side_, 0, rows_ - 1); }
  size_t index(int32_t column, int32_t row) const {
    return size_t(row) * size_t(columns_) + size_t(column);
  }

  int32_t reach_;
  int32_t side_;  // of a place, in pixels
  int32_t columns_, rows_;
  // Of all places, row by row.
  Vec<uint8_t> has_trap_;
  Vec<int32_t> lowest_shown_;
};

}  // namespace rip::plugin::trapper
