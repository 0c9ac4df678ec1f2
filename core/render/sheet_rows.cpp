// Adding rows of bits and of bytes.
#include "core/render/sheet_rows.h"

#include <algorithm>

namespace rip {

namespace {

void add_bytes(const uint8_t* from, uint8_t* to, int64_t width, int64_t shift) {
  // With width 10, a shift of 3 fills 3..9 from 0..6, and one of -3 fills 0..6 from 3..9.
  for (int64_t x = std::max<int64_t>(shift, 0); x < std::min(width, width + shift); ++x) {
    to[x] = static_cast<uint8_t>(std::min(to[x] + from[x - shift], 255));
  }
}

void add_bits(const uint32_t* from, uint32_t* to, int64_t width, int64_t shift) {
  const int64_t words = (width + 31) / 32;
  // Pixels start at the top bit, so of 40 pixels the second word keeps its top 8 bits.
  const uint32_t last_bits = ~uint32_t{0} << (words * 32 - width);
  auto word = [&](int64_t i) -> uint64_t {
    if (i < 0 || i >= words) return 0;
    return i == words - 1 ? from[i] & last_bits : from[i];
  };
  for (int64_t i = 0; i < words; ++i) {
    const int64_t source = i - (shift >> 5);
    // A shift of -5 gives source i + 1 and 27 here: word i moves left by 5, and the next word's
    // top 5 bits follow.
    to[i] |= static_cast<uint32_t>((word(source - 1) << 32 | word(source)) >> (shift & 31));
  }
  to[words - 1] &= last_bits;
}

}  // namespace

void add_row_ink(const BandRaster& raster, const uint8_t* from, uint8_t* to, int32_t shift) {
  if (!raster.one_bit) return add_bytes(from, to, raster.width, shift);
  add_bits(reinterpret_cast<const uint32_t*>(from), reinterpret_cast<uint32_t*>(to), raster.width,
           shift);
}

}  // namespace rip
