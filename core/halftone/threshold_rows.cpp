// The matrices, and the table of levels.
#include "core/halftone/threshold_rows.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "core/halftone/blue_noise.h"

namespace rip {
namespace {

using FirstValues = std::array<uint8_t, 8>;
// One row for each matrix. The values within a row must differ from each other, or a later
// exchange in begin_with could move one that is already in place.
constexpr FirstValues kFirstValues[] = {{200, 47, 209, 76, 255, 70, 222, 129},
                                        {254, 34, 154, 22, 72, 195, 93, 249},
                                        {219, 94, 42, 179, 241, 46, 93, 224},
                                        {130, 250, 31, 228, 117, 0, 237, 72}};

// Begins the matrix where it is most like the values, and fetches them from further down.
void begin_with(threshold_matrix& matrix, const FirstValues& first) {
  // Each place is scored by the sum of absolute differences over eight neighbours, wrapping within
  // its row. The first of equal scores wins.
  std::vector<uint8_t>& values = matrix.thresholds;
  auto side = size_t(matrix.side);
  size_t best = 0;
  int least = INT32_MAX;
  for (size_t place = 0; place < values.size(); ++place) {
    int difference = 0;
    for (size_t i = 0; i < first.size(); ++i) {
      difference += std::abs(values[place / side * side + (place + i) % side] - first[i]);
    }
    if (difference < least) best = place, least = difference;
  }
  // Whole rows turn first, then each row by the same number of columns. Since the matrix is used
  // as a repeating tile, this only shifts the pattern. With side 64, best = 130 means row 2 and
  // column 2.
  std::rotate(values.data(), &values[best / side * side], values.data() + values.size());
  for (uint8_t* row = values.data(); row < values.data() + values.size(); row += side) {
    std::rotate(row, row + best % side, row + side);
  }
  for (size_t i = 0; i < first.size(); ++i) {
    // Exchanging, rather than overwriting, keeps the count of every threshold. The search from the
    // end finds the last occurrence, far from the start.
    std::swap(values[i], *std::find(values.rbegin(), values.rend(), first[i]));
  }
}

threshold_matrix make_matrix(int32_t channel) {
  threshold_matrix matrix = {64 + 4 * channel, {}};
  std::vector<uint32_t> order = blue_noise_order(matrix.side, uint32_t(channel), NoiseReach::close);
  matrix.thresholds.resize(order.size());
  for (size_t rank = 0; rank < order.size(); ++rank) {
    // Ranks are spread evenly over 0 to 255. With side 64 there are 4096 ranks, so 16 in a row
    // share one threshold and rank 4095 gets 255.
    matrix.thresholds[order[rank]] = static_cast<uint8_t>(rank * 256 / order.size());
  }
  begin_with(matrix, kFirstValues[channel]);
  return matrix;
}

}  // namespace

const threshold_matrix& threshold_matrix_of(int32_t channel) {
  static const threshold_matrix kMatrices[] = {make_matrix(0), make_matrix(1), make_matrix(2),
                                               make_matrix(3)};
  return kMatrices[channel % 4];
}

ThresholdRows::ThresholdRows(int32_t bits) {
  if (bits > 1) {
    build_levels((1 << bits) - 1);
    return;
  }
  for (size_t sample = 0; sample < 256; ++sample) {
    table_[sample].fill(0);
    // Sample 128 turns on the 128 thresholds below it, which is half of them. Sample 255 needs its
    // own case, as threshold 255 would otherwise stay off.
    std::fill_n(table_[sample].begin(), sample == 255 ? 256 : sample, 255);
  }
}

// From row to row the two borders between three neighbouring levels move down the thresholds. With
// three at a time there is no tone at which the noise dies away, which would show as a contour.
void ThresholdRows::build_levels(int32_t steps) {
  // Rounds 255 * level / steps to the nearest code; for 3 steps the levels are 0, 85, 170 and 255.
  // The clamp allows callers to ask for a neighbour beyond either end.
  auto code = [steps](int32_t level) {
    return static_cast<uint8_t>((510 * std::clamp(level, 0, steps) + steps) / (2 * steps));
  };
  double pace = steps * 255.0 / 256, upper = 256 + pace, lower = 0, gap = 0;
  int32_t level = 0;
  bool topmost = false;
  const int32_t first_half = code(1) / 2;
  for (int32_t sample = 0; sample < 256; ++sample) {
    upper -= pace;
    if (sample > first_half) lower = upper - gap;
    // The lower border has left the range, so the old upper border takes its place and a new one
    // enters near the top. With 3 steps this first happens at sample 130, where lower is about
    // -1.5.
    if (lower < 0 && level + 1 < steps) {
      ++level;
      upper = std::exchange(lower, upper) + 255;
      gap = 256 - gap;
    } else if (lower < 0) {
      // No level is left to enter, so the upper border alone covers the remaining way. Its pace is
      // half the distance per sample because it is subtracted twice for each sample. With 3 steps
      // this starts at sample 213, and the border reaches 0 at 255, giving full level throughout.
      if (!std::exchange(topmost, true)) {
        double rest = upper + pace;
        pace = rest / (256 - sample) / 2;
        upper = rest - pace;
      }
      upper -= pace;
      lower = 0;
    }
    auto low = static_cast<int32_t>(lower), high = static_cast<int32_t>(upper);
    for (int32_t threshold = 0; threshold < 256; ++threshold) {
      table_[size_t(sample)][size_t(threshold)] =
          code(threshold < low ? level - 1 : level + (threshold >= high));
    }
    // Up to here only two levels mix. From now on two borders move, so each goes at half the pace
    // to raise the mean as before. With 3 steps, sample 42 ends with high = 130 and gap = 126;
    // sample 43 then gives 128 thresholds code 0, 126 code 85 and 2 code 170, a mean of about 43.
    if (sample != first_half) continue;
    ++level;
    gap = 256 - high;
    pace /= 2;
    upper = 256;
  }
}

void ThresholdRows::threshold_rows_lookup(int32_t channel, int64_t y,
                                          std::span<uint8_t> line) const {
  const threshold_matrix& matrix = threshold_matrix_of(channel);
  auto side = size_t(matrix.side);
  const uint8_t* thresholds = &matrix.thresholds[size_t(y) % side * side];
  // Works in pieces as long as the matrix is wide, so the inner loop needs no remainder. With side
  // 64, a line of 150 samples goes as 64, 64 and 22.
  for (size_t start = 0; start < line.size(); start += side) {
    uint8_t* samples = &line[start];
    for (size_t x = 0, end = std::min(side, line.size() - start); x < end; ++x) {
      samples[x] = code(samples[x], thresholds[x]);
    }
  }
}

}  // namespace rip
