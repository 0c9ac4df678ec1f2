// From a cell's vectors to its bricks.
#include "core/halftone/screen_cell.h"

#include <utility>

namespace rip {
namespace {

// Long rows are copied in long pieces; tall tiles must stay small all the same.
uint32_t shortest_period(uint32_t rows) {
  if (rows <= 256) return 1024;
  return rows <= 2048 ? 512 : 32;
}

}  // namespace

screen_cell screen_cell::upright() const {
  int32_t cosine = cx + cy, sine = sx + sy;
  bool turned = (cosine > 0 && sine <= 0) || (cosine < 0 && sine >= 0);
  if (turned) return {std::abs(sx), std::abs(cy), std::abs(sy), std::abs(cx)};
  return {std::abs(cx), std::abs(sy), std::abs(cy), std::abs(sx)};
}

cell_point cell_centre(const screen_cell& cell, int32_t multiplier, bool dot_centered) {
  auto [a, b, c, d] = cell.upright();
  cell_point centre = {(a + d) / 2, (b + c) / 2};
  bool middle_is_dot = multiplier % 2 == 1;
  if (middle_is_dot != dot_centered) {
    centre.x -= (a - d) / (2 * multiplier);
    centre.y -= (b + c) / (2 * multiplier);
  }
  return centre;
}

screen_tile tile_of_cell(const screen_cell& cell) {
  // Euclid's algorithm on the heights of the two vectors leaves one of them level.
  struct Vector {
    int64_t x, y;
  } down = {cell.cx, cell.sy}, level = {-cell.sx, cell.cy};
  while (level.y != 0) {
    int64_t times = down.y / level.y;
    down = {down.x - times * level.x, down.y - times * level.y};
    std::swap(down, level);
  }
  if (down.y < 0) down = {-down.x, -down.y};
  int64_t width = std::abs(level.x);

  screen_tile tile;
  tile.brick_width = static_cast<uint32_t>(width);
  tile.rows = static_cast<uint32_t>(down.y);
  tile.period = static_cast<uint32_t>((shortest_period(tile.rows) + width - 1) / width * width);
  tile.row_words = (tile.period + 31) / 32 + 1;
  tile.course_step = static_cast<uint32_t>((width - down.x % width) % width);
  return tile;
}

}  // namespace rip
