// Colours at the points of a grid of three or four dimensions, and what lies between them.
#pragma once

#include "core/colour/cie/cie_stages.h"

namespace rip {

class grid_table {
 public:
  // A size of 1 or more for each dimension, and the values that its first and last lines stand for.
  // limitcheck when the table would be too large.
  [[nodiscard]] bool set_grid(std::span<const int32_t> sizes, std::span<const cie_range> ranges,
                              int outputs);
  [[nodiscard]] bool allocate();
  void release() { entries_.reset(); }
  // `outputs` for each point, the last dimension varying fastest. Empty until it is allocated.
  std::span<uint16_t> entries() const { return {entries_.get(), entries_ ? size_ : 0}; }

  // Reads nested arrays of strings, `depth` levels of arrays for the first dimensions and the
  // others in the strings.
  [[nodiscard]] bool read_strings(const ps_object& array, int depth);

  // Multilinear, with the entries times `scale`. Values outside the grid count as its edge.
  void look_up(const float* in, float* out, int count, float scale) const;

 private:
  struct Axis {
    int32_t size;
    size_t stride;  // in entries
    float low;
    float lines_a_unit;
  };

  template <typename Function>
  bool each_string(const ps_object& object, int dimension, int depth, Function function) const;
  template <int kDimensions>
  void interpolate(const float* in, float* out, int count, float scale) const;

  int dimensions_ = 0, outputs_ = 0;
  Axis axes_[4] = {};
  size_t size_ = 0;
  PoolArray<uint16_t> entries_;
};

// Integers of which none is below 1, or else all 0, which is no table. typecheck, rangecheck.
[[nodiscard]] bool read_grid_sizes(const ps_object* numbers, std::span<int32_t> sizes);

}  // namespace rip
