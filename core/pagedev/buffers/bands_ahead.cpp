// Whatever goes wrong ahead is done again by the page buffer in its turn, which reports it.
#include "core/pagedev/buffers/bands_ahead.h"

#include <algorithm>
#include <utility>

namespace rip {

BandsAhead::BandsAhead(PageBuffer& file, Workshop& workshop, size_t most_in_use)
    : file_(file), workshop_(workshop) {
  constexpr size_t kWorthAThread = 128 << 10;
  const PageHeader& page = file.page().header;
  PageBuffer::BandShape shape;
  const size_t threads = workshop.size;
  if (threads == 0 || page.max_band < 2 || !file.band_shape(0, shape) ||
      shape.bytes < kWorthAThread) {
    return;
  }
  // A device may count on as many bytes as the header tells.
  const size_t room = std::max(shape.bytes, size_t(std::max(page.bytes_in_band, 0)));
  platform::LargeBuffers& rasters = workshop.rasters;
  if (rasters.allocate(threads + 1 + most_in_use, room) &&
      workshop.coded.allocate(threads + 1, file.largest_compressed())) {
    ring_.resize(threads + 1);
    for (size_t i = rasters.count(); i-- > 0;) free_.push_back(rasters[i].data());
  }
}

BandsAhead::~BandsAhead() {
  while (first_ < end_) finish(first_++);
  constexpr size_t kMostKept = 64 << 20;
  workshop_.rasters.keep_at_most(kMostKept);
  workshop_.coded.keep_at_most(kMostKept);
}

void BandsAhead::release(std::span<uint8_t> raster) {
  if (!raster.empty()) free_.push_back(raster.data());
}

void BandsAhead::begin(int64_t number) {
  Band& band = place_of(number);
  PageBuffer::BandShape shape;
  std::span<uint8_t> coded = workshop_.coded[size_t(number) % ring_.size()];
  if (free_.empty() || !file_.read_compressed(number, coded, shape)) return;
  band.raster = {free_.back(), shape.bytes};
  free_.pop_back();
  const auto row_bytes = static_cast<size_t>(file_.page().header.bytes_in_line);
  band.decoded = workshop_.threads.run([=, &band] {
    if (coded.empty()) std::ranges::fill(band.raster, uint8_t{0});
    band.sound = coded.empty() || decompress_quietly(coded, row_bytes, band.raster);
  });
}

// Its raster, if that is there.
std::span<uint8_t> BandsAhead::finish(int64_t number) {
  Band& band = place_of(number);
  if (band.decoded.valid()) band.decoded.get();
  if (!band.sound) release(std::exchange(band.raster, {}));
  return std::exchange(band.raster, {});
}

std::span<const uint8_t> BandsAhead::take(int64_t band, int64_t last, size_t in_use) {
  if (ring_.empty() || band < 0) return {};
  for (; taken_.size() > in_use; taken_.pop_front()) release(taken_.front());
  if (band != first_) {
    while (first_ < end_) release(finish(first_++));
    first_ = end_ = band;
  }
  while (end_ <= std::max(band, last) && end_ - first_ < std::ssize(ring_)) begin(end_++);
  return taken_.emplace_back(finish(first_++));
}

}  // namespace rip
