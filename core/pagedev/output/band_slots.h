// The ring of places where bands are painted, while a device is still reading those before.
#pragma once

#include <cstdint>
#include <vector>

#include "core/render/band_raster.h"

namespace rip {

class BandSlots {
 public:
  explicit BandSlots(size_t band_bytes) : size_(band_bytes + sizeof(uint32_t)) {}
  ~BandSlots() { shrink(0); }
  BandSlots(const BandSlots&) = delete;
  BandSlots& operator=(const BandSlots&) = delete;

  // The one that is always there. False after VMerror.
  [[nodiscard]] bool allocate();
  // More of them for a separation of so many bands, as the page output controller wants it and as
  // far as there is memory to spare: what is left of the band memory, then DynamicBandLimit. False
  // after an error of the controller.
  [[nodiscard]] bool band_slots_allocate(const BandRaster& raster, int32_t bands);
  // The same with a limit of the caller's own.
  void fill(const BandRaster& raster, int32_t most, int32_t limit);
  void shrink(size_t count = 1);

  int32_t count() const { return static_cast<int32_t>(slots_.size()); }
  size_t size() const { return size_; }  // of each, with a spare word
  uint8_t* peek() const { return slots_[(next_ + 1) % slots_.size()]; }  // what `next` will give
  uint8_t* next() { return slots_[next_ = (next_ + 1) % slots_.size()]; }

 private:
  size_t size_;
  std::vector<uint8_t*> slots_;
  size_t next_ = 0;
};

}  // namespace rip
