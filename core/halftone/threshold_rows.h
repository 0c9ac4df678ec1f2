// Samples of 8 bits for devices that have only a few levels: each becomes the 8-bit code of a level
// near it, chosen by a dispersed threshold so that the mean stays.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace rip {

struct threshold_matrix {
  int32_t side;
  std::vector<uint8_t> thresholds;  // row after row; every value equally often
};

// Their sides differ, so that channels do not repeat together. The fifth channel has the first.
const threshold_matrix& threshold_matrix_of(int32_t channel);

class ThresholdRows {
 public:
  explicit ThresholdRows(int32_t bits);  // 1 to 7

  uint8_t code(uint8_t sample, uint8_t threshold) const { return table_[sample][threshold]; }
  // Line `y` of a channel, in place.
  void threshold_rows_lookup(int32_t channel, int64_t y, std::span<uint8_t> line) const;

 private:
  void build_levels(int32_t steps);

  std::array<std::array<uint8_t, 256>, 256> table_;  // by sample and threshold
};

}  // namespace rip
