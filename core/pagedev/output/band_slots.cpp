// How many band slots a separation gets.
#include "core/pagedev/output/band_slots.h"

#include <algorithm>

#include "core/boot_settings.h"
#include "core/interp/parameters/system_params.h"
#include "core/pagedev/output/page_output.h"
#include "memory/mm.h"

namespace rip {
namespace {

// Keeps a ring of equally large buffers from the temporary pool. The first comes from `allocate`,
// whose failure counts; `fill` then adds more until it has the wanted number or an allocation
// fails, which is no error there. Slots are freed with the same `size_` they were taken with, so
// that size must not change in between.
constexpr size_t kMostSlots = 1024;

// A number of slots, 0 for any, or below that so many kilobytes.
size_t slots_beyond_band_memory(int32_t limit, size_t slot_size) {
  if (limit >= 0) return limit ? size_t(limit) : kMostSlots;
  // A limit of -100 with slots of 30000 bytes gives 102400 / 30000, so 3 slots. Widening before
  // the minus keeps the lowest int32_t from overflowing.
  return std::max<size_t>(size_t(-int64_t{limit}) * 1024 / slot_size, 1);
}

}  // namespace

bool BandSlots::allocate() {
  void* slot = mm_alloc(mm_pool_temp, size_);
  if (slot) slots_.push_back(static_cast<uint8_t*>(slot));
  return slot;
}

bool BandSlots::band_slots_allocate(const BandRaster& raster, int32_t bands) {
  bool dynamic = system_params.DynamicBands;
  int32_t limit = system_params.DynamicBandLimit;
  if (!page_output_get_boolean("DynamicBands", dynamic) ||
      !page_output_get("DynamicBandLimit", limit)) {
    return false;
  }
  if (dynamic) fill(raster, bands, limit);
  return true;
}

void BandSlots::fill(const BandRaster& raster, int32_t most, int32_t limit) {
  const size_t masks = 5 * size_t(row_bytes(raster.width, 1)) * size_t(raster.lines);
  // Without the `min` the unsigned subtraction would wrap when the masks need more than the band
  // memory.
  const size_t own =
      (boot_settings.band_memory - std::min(masks, boot_settings.band_memory)) / size_;
  const size_t wanted = std::min({std::max<size_t>(own, 1) + slots_beyond_band_memory(limit, size_),
                                  size_t(most), kMostSlots});
  LowMemoryMode without_pressure(kNoVMerror | kPurgeActions | kNoWholeArena | kNoCommitLevels |
                                 kNoLastReserve | kNoReserves);
  while (slots_.size() < wanted && allocate()) continue;
}

void BandSlots::shrink(size_t count) {
  // `next_` may now lie past the end; `next` and `peek` bring it back with their modulo.
  for (; slots_.size() > count; slots_.pop_back()) mm_free(mm_pool_temp, slots_.back(), size_);
}

}  // namespace rip
