// Whatever goes wrong ahead is done again by the page buffer in its turn, which reports it.
#include "core/pagedev/buffers/bands_ahead.h"

#include <algorithm>

namespace rip {

BandsAhead::BandsAhead(PageBuffer& file, size_t threads) : file_(file), threads_(threads) {
  constexpr size_t kWorthAThread = 128 << 10;
  PageBuffer::BandShape shape;
  if (threads > 0 && file.page().header.max_band > 1 && file.band_shape(0, shape) &&
      shape.bytes >= kWorthAThread && rasters_.allocate(threads + 1, shape.bytes) &&
      coded_.allocate(threads + 1, file.largest_compressed())) {
    ring_.resize(rasters_.count());
  }
}

void BandsAhead::begin(int64_t number) {
  Band& band = place_of(number);
  PageBuffer::BandShape shape;
  const size_t place = size_t(number) % ring_.size();
  std::span<uint8_t> coded = coded_[place];
  if (!file_.read_compressed(number, coded, shape)) return;
  band.raster = rasters_[place].first(shape.bytes);
  const auto row_bytes = static_cast<size_t>(file_.page().header.bytes_in_line);
  band.decoded =
      threads_.run([=, &band] { band.sound = decompress_quietly(coded, row_bytes, band.raster); });
}

// Whether its raster is there.
bool BandsAhead::finish(int64_t number) {
  Band& band = place_of(number);
  if (!band.decoded.valid()) return false;
  band.decoded.get();
  return band.sound;
}

DeviceError BandsAhead::read(int64_t band, int64_t last, std::span<uint8_t> data) {
  size_t got = 0;
  if (ring_.empty() || band < 0) return file_.read_band(band, data, got);
  if (band != first_) {
    while (first_ < end_) finish(first_++);
    first_ = end_ = band;
  }
  while (end_ <= std::max(band, last) && end_ - first_ < std::ssize(ring_)) begin(end_++);
  if (!finish(first_++) || place_of(band).raster.size() > data.size()) {
    return file_.read_band(band, data, got);
  }
  std::ranges::copy(place_of(band).raster, data.begin());
  return DeviceError::none;
}

}  // namespace rip
