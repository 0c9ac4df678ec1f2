// Samples between their packed form, first sample in the highest bits, and one word each.
#pragma once

#include <span>

#include "memory/mm.h"

namespace rip {

// Depths are 1, 2, 4, 8, 12 and 16, the last in the machine's order as stores keep it. `stride` is
// the distance of the words.
void unpack_samples(int bits, const uint8_t* packed, size_t count, uint16_t* words,
                    size_t stride = 1);
void pack_samples(int bits, const uint16_t* words, size_t count, uint8_t* packed,
                  size_t stride = 1);

// One row of pixels, a word for each component.
class image_unpacker {
 public:
  // All samples are 0. False after VMerror.
  [[nodiscard]] bool allocate(int32_t width, int32_t components, int32_t bits);

  // Takes the next `count` pixels of the row, from one source that has all components or from one
  // for each. A null source leaves its component as it is.
  void run(std::span<const uint8_t* const> sources, int32_t count);
  uint16_t* samples() { return samples_.get(); }

  // One component of the row, in the given depth.
  void split(int32_t component, int bits, uint8_t* packed) const;
  // Each pixel as one number, its first component highest. The samples are used up.
  void pack_indexes(int bits, uint8_t* packed);

 private:
  size_t size() const { return size_t(width_) * size_t(components_); }

  PoolArray<uint16_t> samples_;
  int32_t width_ = 0;
  int32_t components_ = 0;
  int32_t bits_ = 0;
  int32_t position_ = 0;  // pixels of the row that are there
};

}  // namespace rip
