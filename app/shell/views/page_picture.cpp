// Draws pages through a cache of tiles, a row of which is made from one reading of its bands.
//
// Where solid inks meet, the least of each of red, green and blue is seen. A tint lets through its
// share of what the others leave, or black would hide the colours of a photograph. The ramps of
// lights are complemented, and so are their finished tiles: the same kernels do both.
// Inks lie over the lights.
#include "app/shell/views/page_picture.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace rip {
namespace {

// Keeps finished tiles of 256 by 64 pixels and copies them into the caller's pixels. RoamDraw goes
// down the area row by row; render_row makes the tiles of a row that are missing, and
// overlay_layer fetches the bands under them and lays a layer on through its ramp. The ramps are
// worked out once, in the constructor, so that a sample costs one lookup. A tile holds the visible
// layers already mixed, so a change of visibility empties the cache.
constexpr uint32_t kWhite = 0xFFFFFF;

using FourPixels = uint8_t __attribute__((vector_size(16)));

void darken(uint32_t* pixels, const uint32_t* by) {
  FourPixels old, other;
  std::memcpy(&old, pixels, sizeof old);
  std::memcpy(&other, by, sizeof other);
  old = other < old ? other : old;
  std::memcpy(pixels, &old, sizeof old);
}

void shine_through(uint32_t* pixels, const uint32_t* by) {
  using FourWide = uint16_t __attribute__((vector_size(32)));
  FourPixels old, other;
  std::memcpy(&old, pixels, sizeof old);
  std::memcpy(&other, by, sizeof other);
  // The largest sum, 255 * 255 + 128 + 254 = 65407, still fits in 16 bits. A 200 under white gives
  // 200 * 255 + 128 = 51128, then (51128 + 199) >> 8 = 200, so white changes nothing.
  const FourWide product =
      __builtin_convertvector(old, FourWide) * __builtin_convertvector(other, FourWide) + 128;
  old = __builtin_convertvector((product + (product >> 8)) >> 8, FourPixels);  // divided by 255
  std::memcpy(pixels, &old, sizeof old);
}

void overlay_bits(const uint8_t* line, int width, const uint32_t* ramp, uint32_t* to) {
  for (int x = 0; x < width; x += 32, line += 4) {
    uint32_t word;
    std::memcpy(&word, line, sizeof word);
    // The top four bits of the word are its leftmost pixels, and they choose a group of four in
    // the ramp: 8 gives entries 32 to 35. All 32 pixels are written even where the width ends
    // sooner; the tile's row has room, since 256 is a multiple of 32.
    for (int i = 0; i < 32; i += 4) darken(to + x + i, ramp + 4 * (word >> (28 - i) & 15));
  }
}

void overlay_samples(const uint8_t* line, size_t step, int width, const uint32_t* ramp,
                     uint32_t* to) {
  int x = 0;
  for (; x + 4 <= width; x += 4, line += 4 * step) {
    const uint32_t four[] = {ramp[line[0]], ramp[line[step]], ramp[line[2 * step]],
                             ramp[line[3 * step]]};
    shine_through(to + x, four);
  }
  if (x == width) return;
  // The last one to three samples are filled up with white, which leaves the pixels under it
  // alone, so no sample past the width is read.
  uint32_t rest[] = {kWhite, kWhite, kWhite, kWhite};
  for (int i = 0; x + i < width; ++i, line += step) rest[i] = ramp[*line];
  shine_through(to + x, rest);
}

void complement(uint32_t* pixels, size_t count) {
  for (size_t i = 0; i < count; ++i) pixels[i] ^= kWhite;
}

// `amount` is that of the ink or light, of 255.
uint32_t shade(const PageColorant& colorant, bool additive, uint32_t amount) {
  uint32_t pixel = 0;
  for (const float value : colorant.srgb_equivalent) {
    const uint32_t solid = value > 0 ? uint32_t(std::min(value * 256, 255.f)) : 0;
    // An ink takes away what its colour lacks. A light takes away its own colour, which gives the
    // complement: full red is 0x00FFFF until render_row turns the tile over.
    const uint32_t depth = additive ? solid : 255 - solid;
    pixel = pixel << 8 | (255 - (depth * amount + 127) / 255);
  }
  return pixel;
}

std::array<uint32_t, 256> ramp_of(const PageHeader& page, const PageColorant& colorant) {
  const bool additive = is_light(page, colorant);
  // A sample is the amount itself for a light on a page that holds light, and for an ink on one
  // that doesn't. Otherwise it is turned round, as for a black plate on a page that holds light,
  // where 255 is no ink. image_negate turns it once more.
  const uint32_t sense = bool(page.image_negate) != (additive != holds_light(page)) ? 255 : 0;
  std::array<uint32_t, 256> ramp;
  for (uint32_t i = 0; i < ramp.size(); ++i) {
    // For one bit, i / 4 is the group of bits and i % 4 the pixel in it: entry 32 is the first
    // pixel of 1000 and set, entry 33 the second and clear.
    const uint32_t bit = i / 4 >> (3 - i % 4) & 1;
    ramp[i] = shade(colorant, additive, (page.raster_depth == 1 ? 255 * bit : i) ^ sense);
  }
  return ramp;
}

}  // namespace

RoamContext::RoamContext(RoamPageSet& pages) : pages_(pages) {
  // The layers keep references into colorants(), so the set must be open before this and gain no
  // pages afterwards.
  for (const RoamPageSet::Colorant& colorant : pages.colorants()) {
    const PageHeader& page = pages.page(colorant.page).header;
    layers_.push_back({colorant, ramp_of(page, *colorant.entry), is_light(page, *colorant.entry)});
  }
}

void RoamContext::RoamSetVisibleSeparations(const std::vector<bool>& visible) {
  if (visible.size() != layers_.size()) return;
  for (size_t i = 0; i < layers_.size(); ++i) {
    if (std::exchange(layers_[i].visible, visible[i]) != visible[i]) tiles_.clear();
  }
}

void RoamContext::RoamSetViewRect(FxRect view) {
  constexpr int kMargin = 512;
  // With view.x at 1024 a tile at x = 0 goes, since 0 + 256 + 512 < 1024, while one at 256 stays.
  std::erase_if(tiles_, [&](const auto& tile) {
    const int y = tile.first.first * kTileHeight, x = tile.first.second * kTileWidth;
    return x + kTileWidth + kMargin < view.x || x - kMargin > view.x + view.width ||
           y + kTileHeight + kMargin < view.y || y - kMargin > view.y + view.height;
  });
}

void RoamContext::overlay(const RoamPageSet::Lines& from, int lines, const Ramp& ramp, int column,
                          uint32_t* to) const {
  const int x = column * kTileWidth;
  const int width = std::min(kTileWidth, pages_.header().image_width - x);
  const bool has_bits = pages_.header().raster_depth == 1;
  const uint8_t* line = from.first + (has_bits ? size_t(x) / 8 : size_t(x) * from.sample_step);
  for (int y = 0; y < lines; ++y) {
    const uint8_t* samples = line + size_t(y) * from.line_bytes;
    if (has_bits) {
      overlay_bits(samples, width, ramp.data(), to + y * kTileWidth);
    } else {
      overlay_samples(samples, from.sample_step, width, ramp.data(), to + y * kTileWidth);
    }
  }
}

bool RoamContext::overlay_layer(const Layer& layer, int row, std::map<Cell, Tile>& tiles) {
  const PageHeader& page = pages_.header();
  const int top = row * kTileHeight, end = std::min(top + kTileHeight, page.image_height);
  for (int y = top, lines = 0; y < end; y += lines) {
    lines = std::min(end - y, page.band_height - y % page.band_height);
    const auto from = pages_.lines(layer.colorant, y);
    if (!from) return false;
    for (auto& [cell, tile] : tiles) {
      overlay(*from, lines, layer.ramp, cell.second, tile.data() + (y - top) * kTileWidth);
    }
  }
  return true;
}

bool RoamContext::render_row(int row, int first_column, int last_column) {
  std::map<Cell, Tile> made;
  for (int column = first_column; column <= last_column; ++column) {
    if (!tiles_.contains({row, column}))
      made[{row, column}].assign(kTileWidth * kTileHeight, kWhite);
  }
  if (made.empty()) return true;
  bool is_lit = false;
  for (const Layer& layer : layers_) {
    if (!layer.visible || !layer.is_light) continue;
    if (!overlay_layer(layer, row, made)) return false;
    is_lit = true;
  }
  for (auto& [cell, tile] : made) {
    // Red and green lights together have left 0x0000FF on the white tile, which now becomes
    // yellow, 0xFFFF00. Without a visible light the tile stays white, as paper for the inks.
    if (is_lit) complement(tile.data(), tile.size());
  }
  for (const Layer& layer : layers_) {
    if (layer.visible && !layer.is_light && !overlay_layer(layer, row, made)) return false;
  }
  tiles_.merge(made);
  return true;
}

bool RoamContext::RoamDraw(const FxPixels& to) {
  const FxRect& area = to.area;
  if (area.width < 1 || area.height < 1) return true;
  const int right = area.x + area.width, bottom = area.y + area.height;
  // The last pixel wanted is right - 1: an area that ends at 512 needs column 1, not column 2.
  const int first_column = area.x / kTileWidth, last_column = (right - 1) / kTileWidth;
  for (int row = area.y / kTileHeight; row * kTileHeight < bottom; ++row) {
    if (!render_row(row, first_column, last_column)) return false;
    const int end = std::min((row + 1) * kTileHeight, bottom);
    for (int column = first_column; column <= last_column; ++column) {
      const Tile& tile = tiles_.at({row, column});
      const int x = std::max(column * kTileWidth, area.x);
      const int width = std::min((column + 1) * kTileWidth, right) - x;
      for (int y = std::max(row * kTileHeight, area.y); y < end; ++y) {
        std::copy_n(tile.data() + y % kTileHeight * kTileWidth + x % kTileWidth, width,
                    to.row(y - area.y) + (x - area.x));
      }
    }
  }
  return true;
}

}  // namespace rip
