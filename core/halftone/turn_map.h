// Screening without a bitmap for each level: a map has, for every pixel of a tile, the level at
// which it turns from ink to paper. A word of any level then takes 32 comparisons. That is slower
// than reading a bitmap, but for large cells with many levels there is no room for all of those,
// and building them over and over costs a cell for every few pixels painted.
#pragma once

#include <cstring>

#include "core/halftone/halftone_form.h"

namespace rip {

using eight_levels = int16_t __attribute__((vector_size(16)));

struct turn_map {
  PoolArray<int16_t> levels;  // laid out as the bits of a bitmap
};

// That of the form, which all separations of a page share while one of them holds it. Null without
// memory.
std::shared_ptr<const turn_map> turn_map_of(halftone_form& form);

// The bits of 32 pixels from a place of the map on, whose levels the function gives eight at a
// time.
template <typename LevelsFrom>
inline uint32_t turn_map_word(const int16_t* pixels, LevelsFrom&& levels_from) {
  using Flags = int8_t __attribute__((vector_size(8)));
  uint32_t word = 0;
  for (int i = 0; i < 32; i += 8) {
    eight_levels turns;
    std::memcpy(&turns, pixels + i, sizeof turns);
    const Flags ink = __builtin_convertvector(turns > levels_from(i), Flags);
    uint64_t flags;
    std::memcpy(&flags, &ink, sizeof flags);
    // One bit of each byte, the first pixel's highest; the product has their sum on top.
    word = word << 8 | uint32_t((flags & 0x0102040810204080) * 0x0101010101010101 >> 56);
  }
  return word;
}

inline uint32_t turn_map_word(const int16_t* pixels, uint16_t level) {
  const eight_levels same = eight_levels{} + static_cast<int16_t>(level);
  return turn_map_word(pixels, [&](int) { return same; });
}

}  // namespace rip
