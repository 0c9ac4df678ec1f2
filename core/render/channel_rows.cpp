// Putting pixels together.
#include "core/render/channel_rows.h"

#include <algorithm>
#include <cmath>

namespace rip {

namespace {

// Calls `move` for each sample, with its places in the planes and in the pixels.
template <typename Move>
void for_samples(const BandRaster& raster, size_t channels, size_t size, Move&& move) {
  // bytes_per_row is here the row of a single channel, and a row of pixels takes `channels` times
  // as much. With 3 channels, a pitch of 4 and 24 bytes, a plane has 8 bytes, and the sample at
  // channel 1, row 1, x 2 lies at 14 in the planes and at 19 in the pixels.
  const auto pitch = size_t(raster.bytes_per_row), width = size_t(raster.width);
  const size_t plane = size / channels;
  for (size_t row = 0; row < plane / pitch; ++row) {
    for (size_t channel = 0; channel < channels; ++channel) {
      const size_t from = channel * plane + row * pitch, to = row * pitch * channels + channel;
      for (size_t x = 0; x < width; ++x) move(from + x, to + x * channels);
    }
  }
}

}  // namespace

void weave_planes(const BandRaster& raster, size_t channels, std::span<uint8_t> band,
                  uint8_t* scratch) {
  // Both layouts use the band's own memory, so samples are read from a copy; moved in place, some
  // would be overwritten before their turn.
  std::ranges::copy(band, scratch);
  std::ranges::fill(band, 0);  // what the rows are longer than their pixels
  for_samples(raster, channels, band.size(),
              [&](size_t plane, size_t pixel) { band[pixel] = scratch[plane]; });
}

void unweave_planes(const BandRaster& raster, size_t channels, std::span<uint8_t> band,
                    uint8_t* scratch) {
  std::ranges::copy(band, scratch);
  for_samples(raster, channels, band.size(),
              [&](size_t plane, size_t pixel) { band[plane] = scratch[pixel]; });
}

void add_shown_ink(const BandRaster& raster, std::span<const float> shares, const uint8_t* from,
                   std::span<uint8_t> to) {
  if (raster.one_bit) {
    for (size_t i = 0; shares[0] >= 0.5f && i < to.size(); ++i) to[i] |= from[i];
    return;
  }
  const auto pitch = size_t(raster.bytes_per_row), channels = size_t(raster.channels);
  const int paper = raster.light ? 255 : 0;
  for (size_t row = 0; row < to.size(); row += pitch) {
    for (size_t x = 0; x < size_t(raster.width) * channels; x += channels) {
      const int ink = std::abs(from[row + x] - paper);
      for (size_t channel = 0; ink > 0 && channel < channels; ++channel) {
        uint8_t& sample = to[row + x + channel];
        // Adding distances from paper lets one formula serve light and ink. In light, 155 in
        // `from` is 100 of ink; a share of 0.5 adds 50 to the 20 of a sample of 235, and 70 is
        // stored as 185. Sums over 255 stop at full ink.
        const int all = std::abs(sample - paper) + int(std::lround(shares[channel] * float(ink)));
        sample = static_cast<uint8_t>(std::abs(paper - std::min(all, 255)));
      }
    }
  }
}

}  // namespace rip
