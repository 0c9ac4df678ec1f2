// Samples for devices with few levels.
#include "core/halftone/threshold_rows.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <set>

namespace rip {
namespace {

// Checks the tables that turn 8-bit samples into the codes of a device with few levels, and apart
// from them the threshold matrices. Averaged over the 256 thresholds, a code has to come within
// one of its sample, and it must not fall as the sample grows.
TEST(ThresholdRows, OnlyCodesOfLevelsAndTheMeanStays) {
  for (int bits = 1; bits < 8; ++bits) {
    ThresholdRows rows(bits);
    std::set<int> codes;
    for (int sample = 0; sample < 256; ++sample) {
      int sum = 0;
      for (int threshold = 0; threshold < 256; ++threshold) {
        int code = rows.code(uint8_t(sample), uint8_t(threshold));
        codes.insert(code);
        sum += code;
        ASSERT_GE(code, rows.code(uint8_t(std::max(sample - 1, 0)), uint8_t(threshold)));
      }
      ASSERT_NEAR(sum / 256.0, sample, sample % 255 ? 0.999 : 0) << bits;
    }
    EXPECT_EQ(codes.size(), size_t{1} << bits);
  }
  // With two bits the codes are 0, 85, 170 and 255. Sample 43 gives 85 for thresholds 128 to 253
  // and 170 for the last two: (126 * 85 + 2 * 170) / 256 is about 43.2.
  ThresholdRows four(2);
  EXPECT_EQ(
      std::vector({four.code(43, 127), four.code(43, 128), four.code(43, 253), four.code(43, 254),
                   four.code(128, 0), four.code(128, 1), four.code(128, 126), four.code(128, 127)}),
      (std::vector<uint8_t>{0, 85, 85, 170, 0, 85, 85, 170}));
}

TEST(ThresholdRows, MatricesAreEvenAndDispersed) {
  for (int channel = 0; channel < 4; ++channel) {
    const auto& [side, values] = threshold_matrix_of(channel);
    auto at = [&](int x, int y) { return int{values[size_t(y % side * side + x % side)]}; };
    for (int value = 0; value < 256; ++value) {
      EXPECT_NEAR(double(std::ranges::count(values, value)), side * side / 256.0, 0.99);
    }
    double steps = 0, squares = 0;
    for (int i = 0; i < side * side; ++i) {
      int x = i % side, y = i / side;
      steps += std::abs(at(x, y) - at(x + 1, y)) + std::abs(at(x, y) - at(x, y + 1));
      double block = 0;
      for (int k = 0; k < 16; ++k) block += at(x + k % 4, y + k / 4) / 16.0;
      squares += (block - 127.5) * (block - 127.5);
    }
    // Independent random values would differ by about 85 between neighbours; 117 shows that
    // similar values are kept apart.
    EXPECT_NEAR(steps / (2 * side * side), 117, 3);
    EXPECT_NEAR(std::sqrt(squares / (side * side)), 6, 1);
  }
}

}  // namespace
}  // namespace rip
