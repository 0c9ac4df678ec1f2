// Bands are reduced first, and thresholded then.
#include "core/pagedev/output/band_conversion.h"

#include <tuple>

#include "core/pagedev/buffers/band_reduction.h"

namespace rip {

// `leaving_` begins as a copy of the painted page, and changes only when there is a reduction.
// Without `bits` there are no thresholds.
BandConversion::BandConversion(const PageHeader& painted, int32_t factor, int32_t bits)
    : painted_(painted), leaving_(painted), factor_(factor), bits_(bits) {
  if (factor > 1) reduce_page(leaving_, factor);
  if (bits > 0) few_levels_.emplace(bits);
}

bool BandConversion::operator==(const BandConversion& other) const {
  // What is left out of the key may differ. `leaving_` and the thresholds need no comparing, as
  // they follow from what is in it.
  auto key = [](const BandConversion& one) {
    const PageHeader& page = one.painted_;
    return std::tuple(one.factor_, one.bits_, page.image_width, page.image_height, page.band_height,
                      page.bytes_in_line, page.num_channels, page.interleaving_style);
  };
  return key(*this) == key(other);
}

// By the place of each line on the page, whichever bands there are.
void BandConversion::threshold_band(int32_t number, std::span<uint8_t> band) const {
  const PageHeader& header = leaving_;
  size_t planes = header.interleaving_style == 3 ? size_t(header.num_channels) : 1;
  size_t stride = size_t(header.bytes_in_line), lines = band.size() / stride / planes;
  int32_t bands = (header.image_height + header.band_height - 1) / header.band_height;
  int64_t top = int64_t{number % bands} * header.band_height;
  for (size_t line = 0; line < lines * planes; ++line) {
    auto channel = static_cast<int32_t>(line / lines) + number / bands;
    // Just the samples of the image are changed, not the padding behind them.
    few_levels_->threshold_rows_lookup(channel, top + int64_t(line % lines),
                                       band.subspan(line * stride, size_t(header.image_width)));
  }
}

void BandConversion::convert(int32_t number, std::span<const uint8_t> band,
                             std::vector<uint8_t>& result) const {
  // The result is written apart from `band`, which stays as it is. Thresholding then works in
  // place, with the measures of the reduced page.
  if (factor_ > 1) {
    reduce_band(painted_, factor_, band, result);
  } else {
    result.assign(band.begin(), band.end());
  }
  if (few_levels_ && !band.empty()) threshold_band(number, result);
}

}  // namespace rip
