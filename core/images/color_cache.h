// Colours of an image that need not go through the colour chain one by one.
//
// The chain converts the points of a grid with 32 steps to each component, as they are first
// needed. A pixel then takes a point nearby, chosen by a dither, or is interpolated between the
// corners of its cell where a test at the cell's centre has shown that to be near enough, and as
// long as pixels share their cells. Whatever is kept can be computed again, so no level depends on
// what has been purged.
#pragma once

#include <bitset>
#include <span>

#include "core/colour/functions/function.h"

namespace rip {

// A component at the upper end of its range; a step of the grid is 256.
constexpr int kImageLookupLevels = 31 * 256;

// Converted colours by a key of up to 127 bits. It forgets rather than fails.
class KeptColors {
 public:
  using Key = unsigned __int128;

  explicit KeptColors(size_t levels) : levels_(levels) {}

  // Good until anything is allocated or run; null when it is not there.
  const uint16_t* find(Key key) const;
  void keep(Key key, const uint16_t* levels);
  size_t bytes() const { return capacity_ * (sizeof(Slot) + levels_ * sizeof(uint16_t)); }
  void clear();
  size_t room() const;  // it forgets none of so many while there is memory

 private:
  struct Slot {
    uint64_t low, high;  // both 0 when it is free
  };

  size_t place_of(Slot slot) const;
  void put(Slot slot, const uint16_t* levels);
  bool grow();

  size_t levels_;  // of an entry
  size_t capacity_ = 0;
  size_t count_ = 0;
  PoolArray<Slot> slots_;
  PoolArray<uint16_t> values_;
};

// What the cache stands in for.
class ExactColors {
 public:
  // Up to kColorBlock colours; false after an error.
  [[nodiscard]] virtual bool convert(const float* values, uint16_t* levels, int count) = 0;

 protected:
  ~ExactColors() = default;
};

class image_color_cache {
 public:
  static constexpr size_t kMostDithered = 16;  // components
  static constexpr size_t kMostInterpolated = 8;

  // `tops` has the top level of each output. All three outlive the cache.
  image_color_cache(ExactColors& exact, std::span<const Interval> ranges,
                    std::span<const uint16_t> tops);
  ~image_color_cache();
  image_color_cache(const image_color_cache&) = delete;
  image_color_cache& operator=(const image_color_cache&) = delete;

  // Components from 0 to kImageLookupLevels. All answer false after an error.
  [[nodiscard]] bool dither(const uint16_t* inputs, uint16_t* levels, int count);
  [[nodiscard]] bool interpolate(const uint16_t* inputs, uint16_t* levels, int count);
  // Exactly, but each colour once. `values` are what the samples of `bits` bits stand for.
  [[nodiscard]] bool remember(const uint16_t* samples, int bits, const float* values,
                              uint16_t* levels, int count);

  // Of all that live: level 3 gives up large tables of exact colours, level 1 everything. True when
  // something was freed.
  static bool purge(int level);
  static bool purge_cells();

 private:
  using Key = KeptColors::Key;

  Key key_of(const uint16_t* values, int bits) const;
  bool convert_at(const uint16_t* inputs, uint16_t* levels);
  bool convert_once(KeptColors& kept, Key key, const uint16_t* inputs, uint16_t* levels);
  bool grid_point(const uint16_t* indexes, uint16_t* levels);
  bool enter_cell(const uint16_t* indexes, Key key);
  bool test_cell(const uint16_t* indexes);
  void count_cell(Key key);
  void blend(const int* fractions, uint16_t* levels);

  ExactColors& exact_;
  std::span<const Interval> ranges_;
  std::span<const uint16_t> tops_;
  size_t inputs_, outputs_;
  size_t corners_;
  double tolerance_;

  KeptColors points_, cells_, colors_;
  PoolArray<uint16_t> cell_;  // the present one: its corners, then whether it may be interpolated
  PoolArray<int64_t> sums_;
  Key cell_key_ = ~Key{0};

  using CellSet = std::bitset<size_t{1} << 17>;
  PoolPtr<CellSet> entered_;  // by a hash of their keys
  size_t cells_entered_ = 0;
  size_t pixels_ = 0;  // since there were none
  bool cells_pay_ = true;

  uint32_t blocks_ = 0;  // the phases of the dither
  uint32_t running_ = 0;
  image_color_cache* outer_;
};

}  // namespace rip
