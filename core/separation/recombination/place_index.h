// Finding the first object behind a place that has a key, or lies near a point, without a walk.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/geometry/points.h"
#include "memory/growing_array.h"

namespace rip {

constexpr uint32_t kNoPlace = UINT32_MAX;

class PlaceIndex {
 public:
  // `reach`: how far apart points may lie and be near each other.
  void begin(double reach = 0) {
    entries_.clear();
    reach_ = reach;
    complete_ = false;
  }
  // False after VMerror.
  [[nodiscard]] bool add(uint32_t key, size_t place) {
    return entries_.push(uint64_t{key} << 32 | place);
  }
  [[nodiscard]] bool add(ps_point at, size_t place) {
    return add(key_of(cell_of(at.x), cell_of(at.y)), place);
  }
  void finish() {
    std::sort(entries_.begin(), entries_.end());
    complete_ = true;
  }
  bool complete() const { return complete_; }

  // The first from `from` on that `fits`, or kNoPlace.
  template <typename Fits>
  uint32_t find(uint32_t key, uint32_t from, Fits&& fits) const {
    constexpr int kMostTries = 32;  // of those that only have the same key
    const uint64_t* at =
        std::lower_bound(entries_.begin(), entries_.end(), uint64_t{key} << 32 | from);
    for (int i = 0; i < kMostTries && at != entries_.end() && *at >> 32 == key; ++i, ++at) {
      if (fits(static_cast<uint32_t>(*at))) return static_cast<uint32_t>(*at);
    }
    return kNoPlace;
  }
  template <typename Fits>
  uint32_t find(ps_point near, uint32_t from, Fits&& fits) const {
    uint32_t first = kNoPlace;
    for (int32_t y = cell_of(near.y - reach_); y <= cell_of(near.y + reach_); ++y) {
      for (int32_t x = cell_of(near.x - reach_); x <= cell_of(near.x + reach_); ++x)
        first = std::min(first, find(key_of(x, y), from, fits));
    }
    return first;
  }

 private:
  // So wide that most points have all their neighbours in one or two.
  int32_t cell_of(double v) const {
    constexpr double kFar = 1 << 29;
    const double cell = std::floor(v / (8 * reach_));
    return static_cast<int32_t>(cell > -kFar ? std::min(cell, kFar) : -kFar);
  }
  static uint32_t key_of(int32_t x, int32_t y) { return uint32_t(x) << 16 ^ uint32_t(y); }

  GrowingArray<uint64_t, 1> entries_;
  double reach_ = 0;
  bool complete_ = false;
};

}  // namespace rip
