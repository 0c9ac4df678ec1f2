// Turning a form's order into levels.
#include "core/halftone/turn_map.h"

#include <algorithm>

namespace rip {

std::shared_ptr<const turn_map> turn_map_of(halftone_form& form) {
  // The form holds the map only weakly, so it is built again once the last holder has let go.
  if (std::shared_ptr<const turn_map> known = form.turns.lock()) return known;
  const screen_tile& tile = form.tile;
  auto map = std::make_shared<turn_map>();
  map->levels = pool_array<int16_t>(mm_pool_temp, tile.words() * 32);
  if (!map->levels) return nullptr;
  int16_t* levels = map->levels.get();
  size_t place = 0;
  for (int32_t level = 1; level <= form.top_level(); ++level) {
    // The place runs on from level to level, and the top level takes all that is left, so each
    // pixel gets one level.
    const size_t paper = level < form.top_level() ? form.paper_pixels(level) : form.pixels();
    for (; place < paper; ++place) levels[form.bit_of(place)] = static_cast<int16_t>(level);
  }
  const size_t row = size_t{tile.row_words} * 32;
  for (uint32_t y = 0; y < tile.rows; ++y, levels += row) {
    // Reads one brick to the left, which may be a copy itself, until the row is full.
    for (size_t x = tile.brick_width; x < row; ++x) levels[x] = levels[x - tile.brick_width];
  }
  form.turns = map;
  return map;
}

}  // namespace rip
