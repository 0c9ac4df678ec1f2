// Whatever goes wrong ahead is done again by the page buffer in its turn, which reports it.
#include "core/pagedev/buffers/bands_ahead.h"

#include <algorithm>
#include <utility>

namespace rip {

// Hands out bands in order while the next ones are decoded on other threads, into rasters of a
// shared pool. take() gives back old answers, begins bands as far as the ring has places, and
// waits for the one that is wanted. With no threads, fewer than two bands, small bands or no
// memory the ring stays empty, and take() answers nothing.
BandsAhead::BandsAhead(const BandSource& source, Workshop& workshop, size_t most_in_use)
    : source_(source), workshop_(workshop) {
  constexpr size_t kWorthAThread = 128 << 10;
  const size_t threads = workshop.size;
  if (threads == 0 || source.count() < 2 || source.band_bytes() < kWorthAThread ||
      !workshop.rasters.allocate(threads + 1 + most_in_use, source.band_bytes())) {
    return;
  }
  ring_.resize(threads + 1);
  for (size_t i = workshop.rasters.count(); i-- > 0;) free_.push_back(workshop.rasters[i].data());
}

// Tasks write into the ring and the rasters, so each one that was begun is waited for before
// either goes.
BandsAhead::~BandsAhead() {
  while (first_ < end_) finish(first_++);
  constexpr size_t kMostKept = 64 << 20;
  workshop_.rasters.keep_at_most(kMostKept);
}

void BandsAhead::release(uint8_t* raster) {
  if (raster) free_.push_back(raster);
}

void BandsAhead::begin(int64_t number) {
  Band& band = place_of(number);
  if (free_.empty()) return;
  band.raster = free_.back();
  free_.pop_back();
  band.decoded = workshop_.threads.run([this, number, &band] {
    band.sound = source_.read(number, {band.raster, source_.band_bytes()});
  });
}

// Its raster, if that is there.
uint8_t* BandsAhead::finish(int64_t number) {
  Band& band = place_of(number);
  if (band.decoded.valid()) band.decoded.get();
  if (!band.sound) release(std::exchange(band.raster, nullptr));
  return std::exchange(band.raster, nullptr);
}

std::span<const uint8_t> BandsAhead::take(int64_t band, int64_t last, size_t in_use) {
  if (ring_.empty() || band < 0) return {};
  for (; taken_.size() > in_use; taken_.pop_front()) release(taken_.front());
  // After a jump, what was begun is waited for and given back, and the ring starts again at this
  // band.
  if (band != first_) {
    while (first_ < end_) release(finish(first_++));
    first_ = end_ = band;
  }
  while (end_ <= std::max(band, last) && end_ - first_ < std::ssize(ring_)) begin(end_++);
  uint8_t* raster = taken_.emplace_back(finish(first_++));
  return {raster, raster ? source_.band_bytes() : 0};
}

}  // namespace rip
