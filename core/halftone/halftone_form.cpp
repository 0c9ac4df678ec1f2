// From a form's order to the bitmaps of its levels.
#include "core/halftone/halftone_form.h"

#include <algorithm>

namespace rip {
namespace {

// Toggles, so the same call turns ink to paper or back. It touches only the first brick of each
// row; the row is wrong until repeat_brick has run.
void flip_pixels(const halftone_form& form, uint32_t* bitmap, size_t first, size_t end) {
  for (size_t place = first; place < end; ++place) {
    size_t bit = form.bit_of(place);
    bitmap[bit >> 5] ^= 0x80000000u >> (bit & 31);
  }
}

// Repeats the brick at the start of a row to the row's end.
void repeat_brick(const screen_tile& tile, uint32_t* row) {
  // `known` counts the finished pixels from the left. With a brick of 10, the passes copy 10, 12,
  // then 30 pixels: none reads past `known` or crosses a word of the target.
  for (uint32_t known = tile.brick_width; known < tile.row_words * 32;) {
    uint32_t source = known % tile.brick_width, offset = known & 31;
    uint32_t count = std::min(32 - offset, known - source);
    uint32_t& word = row[known >> 5];
    uint32_t bits = row[source >> 5] << (source & 31);
    if ((source & 31) + count > 32) bits = halftone_tile_word(row, source);
    // Also overwrites what lies right of the copied bits, which later passes fill in.
    word = (word & ~(~0u >> offset)) | bits >> offset;
    known += count;
  }
}

}  // namespace

void form_key::limit_levels(int32_t most) {
  levels = std::clamp(most, 1, kMostTintLevels);
  pixels_per_level = static_cast<double>(cell.pixels()) / levels;
  // An even spread has no short step; a divisor left here would keep the top level from reaching
  // all pixels.
  level_divisor = 0;
}

size_t halftone_form::paper_pixels(int32_t level) const {
  if (is_pattern()) return size_t(pattern_paper);
  if (maps_levels()) return level_map[size_t(level)];
  auto count = static_cast<size_t>(level * key.pixels_per_level + 0.5);
  if (count > pixels() / 2) count -= std::min(count, size_t(key.level_divisor));
  return std::min(count, pixels());
}

// Each course of bricks is shifted by course_step. With 4 rows, width 10 and step 3, pixel (8, 5)
// lands in row 1, column (8 + 3) % 10 = 1.
size_t halftone_form::bit_of(size_t place) const {
  uint32_t x = xs()[place], y = ys()[place];
  uint64_t column = (x + uint64_t{y / tile.rows} * tile.course_step) % tile.brick_width;
  return size_t{y % tile.rows} * tile.row_words * 32 + column;
}

form_ptr halftone_form_create(const form_key& key) {
  auto form = std::make_shared<halftone_form>();
  form->key = key;
  form->tile = tile_of_cell(key.cell);
  form->order = pool_array<uint16_t>(mm_pool_temp, 2 * form->pixels());
  if (!form->order) return nullptr;
  if (!form->has_thresholds()) return form;
  // One more, as both 0 and map_length are values.
  form->level_map = pool_array<uint32_t>(mm_pool_temp, size_t(key.map_length) + 1);
  return form->level_map ? form : nullptr;
}

void halftone_build_level_bitmap(const halftone_form& form, int32_t level, uint32_t* bitmap,
                                 const uint32_t* neighbour, int32_t neighbour_level) {
  const screen_tile& tile = form.tile;
  size_t paper = form.paper_pixels(level), all = form.pixels();
  auto distance = [&](size_t other) { return std::max(paper, other) - std::min(paper, other); };
  // From whichever is nearest: full ink, bare paper, or the neighbour.
  size_t start = paper < all - paper ? 0 : all;
  // With 100 pixels, 40 of them to be paper, a neighbour with 45 needs 5 flips instead of 40.
  if (neighbour && distance(form.paper_pixels(neighbour_level)) < distance(start)) {
    start = form.paper_pixels(neighbour_level);
    if (neighbour != bitmap) std::copy_n(neighbour, tile.words(), bitmap);
  } else {
    std::fill_n(bitmap, tile.words(), start == 0 ? ~0u : 0u);
  }
  flip_pixels(form, bitmap, std::min(paper, start), std::max(paper, start));
  for (uint32_t row = 0; row < tile.rows; ++row) repeat_brick(tile, bitmap + row * tile.row_words);
}

}  // namespace rip
