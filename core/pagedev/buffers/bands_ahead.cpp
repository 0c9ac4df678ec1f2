// Whatever goes wrong ahead is done again by the page buffer in its turn, which reports it.
#include "core/pagedev/buffers/bands_ahead.h"

#include <algorithm>

namespace rip {

void BandsAhead::begin(int64_t number) {
  constexpr size_t kWorthAThread = 128 << 10;
  Band& band = ahead_.emplace_back();
  band.number = number;
  PageBuffer::BandShape shape;
  if (!file_.band_shape(number, shape) || shape.bytes < kWorthAThread ||
      !file_.read_compressed(number, band.coded, shape)) {
    return;
  }
  band.raster = std::move(spare_);
  const auto row_bytes = static_cast<size_t>(file_.page().header.bytes_in_line);
  band.decoded = std::async([&band, shape, row_bytes] {
    band.raster.resize(shape.bytes);
    return decompress_quietly(band.coded, row_bytes, band.raster);
  });
}

DeviceError BandsAhead::read(int64_t band, int64_t last, std::span<uint8_t> data) {
  if (!ahead_.empty() && ahead_.front().number != band) ahead_.clear();
  const bool begun = !ahead_.empty();
  int64_t next = begun ? ahead_.back().number + 1 : band + 1;
  while (next <= last && next <= band + static_cast<int64_t>(threads_)) begin(next++);
  bool done = false;
  if (begun) {
    Band& first = ahead_.front();
    done = first.decoded.valid() && first.decoded.get() && first.raster.size() <= data.size();
    if (done) std::ranges::copy(first.raster, data.begin());
    spare_ = std::move(first.raster);
    ahead_.pop_front();
  }
  size_t got = 0;
  return done ? DeviceError::none : file_.read_band(band, data, got);
}

}  // namespace rip
