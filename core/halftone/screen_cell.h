// The cell of a screen, and the tile in which its pixels are kept for painting.
//
// A cell repeats along two slanted vectors. Every such lattice is also a wall of bricks: a
// rectangle that repeats sideways, each course of them shifted against the one above. Bitmaps hold
// one brick, so a row of the page is always one row of the bitmap read round and round, whatever
// the screen's angle, and a bitmap has hardly more bits than the cell has pixels.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>

namespace rip {

constexpr int64_t kLargestCell = int64_t{1} << 26;  // pixels
constexpr int32_t kLongestCellSide = 65533;         // so that its places fit 16 bits

// In device pixels, y downwards: the cell repeats at (cx, sy) and at (-sx, cy).
struct screen_cell {
  int32_t cx = 1, sy = 0, cy = 1, sx = 0;

  int64_t pixels() const { return std::abs(int64_t{cx} * cy) + std::abs(int64_t{sx} * sy); }
  // Of the box around it.
  int64_t width() const { return std::abs(int64_t{cx}) + std::abs(int64_t{sx}); }
  int64_t height() const { return std::abs(int64_t{sy}) + std::abs(int64_t{cy}); }
  bool fits() const {
    return width() <= kLongestCellSide && height() <= kLongestCellSide && pixels() <= kLargestCell;
  }
  // The same lattice, named so that no component is negative.
  screen_cell upright() const;

  bool operator==(const screen_cell&) const = default;
};

struct cell_point {
  int32_t x = 0, y = 0;
  bool operator==(const cell_point&) const = default;
};

// The place of the box around a supercell of m by m dots that comes to lie on the page's origin: a
// gap between four dots, or with `dot_centered` a dot.
cell_point cell_centre(const screen_cell& cell, int32_t multiplier, bool dot_centered);

// Where a row of the page lies in a bitmap.
struct tile_row {
  uint32_t first_word;  // of the bitmap's row
  uint32_t start;       // the bit there that belongs to column 0
};

struct screen_tile {
  uint32_t brick_width = 1;
  uint32_t rows = 1;
  uint32_t period = 32;  // whole bricks side by side; a row goes on for a word beyond them
  uint32_t row_words = 3;
  uint32_t course_step = 0;  // what `start` grows by from one course of bricks to the next
  cell_point origin;         // where the cell's place (0, 0) lies on the page

  size_t words() const { return size_t{rows} * row_words; }

  tile_row row(int32_t y) const {
    int64_t down = int64_t{y} - origin.y, course = down / rows, line = down % rows;
    if (line < 0) line += rows, --course;
    int64_t start = (course * course_step - origin.x) % period;
    return {static_cast<uint32_t>(line) * row_words,
            static_cast<uint32_t>(start < 0 ? start + period : start)};
  }
  tile_row next(tile_row row) const {
    row.first_word += row_words;
    if (row.first_word < rows * row_words) return row;
    row.start += course_step;
    return {0, row.start < period ? row.start : row.start - period};
  }
  // The bit of a row that belongs to a column, which is not negative.
  uint32_t position(tile_row row, int32_t column) const {
    return (row.start + static_cast<uint32_t>(column)) % period;
  }
  uint32_t next_word(uint32_t position) const {
    return position + 32 < period ? position + 32 : position + 32 - period;
  }
};

// The cell fits and has pixels.
screen_tile tile_of_cell(const screen_cell& cell);

// 32 pixels of a bitmap's row, from a position on.
inline uint32_t halftone_tile_word(const uint32_t* row, uint32_t position) {
  const uint32_t* words = row + (position >> 5);
  return static_cast<uint32_t>((uint64_t{words[0]} << 32 | words[1]) << (position & 31) >> 32);
}

}  // namespace rip
