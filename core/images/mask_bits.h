// Masks that lie within an image's own data. Their rows have a bit for each pixel, set where the
// pixel has the masked colour, or where its mask sample is at least half of the highest: some
// programs write soft masks there.
#pragma once

#include "core/interp/object.h"
#include "memory/mm.h"

namespace rip {

struct mask_color {
  struct Range {
    int32_t low, high;
  };
  int32_t components = 0;
  PoolArray<Range> ranges;
};

// From the value of MaskColor. False after raising an error.
[[nodiscard]] bool mask_color_create(int32_t components, const ps_object& value, mask_color& key);

// False after VMerror.
[[nodiscard]] bool mask_color_copy(const mask_color& from, mask_color& to);

void mask_color_row(const mask_color& key, const uint16_t* samples, int32_t pixels, uint8_t* mask);

// Each pixel has its mask sample first. The other samples move up in place.
void split_interleaved_mask(uint16_t* samples, int32_t pixels, int32_t components, int bits,
                            uint8_t* mask);

}  // namespace rip
