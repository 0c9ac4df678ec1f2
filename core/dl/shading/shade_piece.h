// A triangle of a shading as the painter finds it: cut into four, again and again, until the colour
// of each part is linear between those of its corners.
#pragma once

#include <span>

#include "core/dl/dl_object.h"
#include "core/geometry/points.h"

namespace rip {

// Behind the record lie 16-bit words: a level for each channel of each corner, then the triangle's
// node. A node is one of these words; `split` is followed by the number of words that still belong
// to it (the low half first), the levels in the middles of the sides 01, 12 and 20, and the nodes
// of the four parts.
enum class PieceNode : uint16_t { linear, outside, split };

// The corners of the parts: 0 to 2 are the triangle's own, 3 to 5 those middles.
constexpr int kPieceParts[4][3] = {{0, 3, 5}, {3, 1, 4}, {5, 4, 2}, {3, 5, 4}};

// In place of a level its colour has, for each colorant that it paints, the channel plus 1.
struct shade_piece_record : dl_object {
  ps_point corners[3];
  uint32_t channels;
  uint32_t word_count;

  std::span<const uint16_t> words() const {
    return {reinterpret_cast<const uint16_t*>(this + 1), word_count};
  }
  // -1 when it does not paint the colorant.
  int channel_of(int32_t colorant) const {
    dl_color_cursor cursor = dl_color_open(color);
    uint16_t level;
    return colorant != kNoColorant && dl_color_colorant_value(cursor, colorant, level) ? level - 1
                                                                                       : -1;
  }
};

inline ps_point midpoint(ps_point a, ps_point b) {
  return {(a.x + b.x) / 2, (a.y + b.y) / 2};
}

// Around the pixels that a triangle touches.
inline pixel_box triangle_bounds(ps_point a, ps_point b, ps_point c) {
  return {device_pixel(std::min({a.x, b.x, c.x})), device_pixel(std::min({a.y, b.y, c.y})),
          device_pixel(std::max({a.x, b.x, c.x})), device_pixel(std::max({a.y, b.y, c.y}))};
}

}  // namespace rip
