// Where the pixels of a page lie in the cell of a screen, from its four numbers alone.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <stdexcept>
#include <utility>

// The cell repeats at (a, b) and at (-d, c). That is also a wall of bricks, each course shifted
// against the one above.
struct CellLattice {
  CellLattice(int64_t a, int64_t b, int64_t c, int64_t d) {
    // Euclid's steps on the two vectors, until one of them is level.
    int64_t x0 = a, y0 = b, x1 = -d, y1 = c;
    while (y1 != 0) {
      const int64_t times = y0 / y1;
      x0 = std::exchange(x1, x0 - times * x1);
      y0 = std::exchange(y1, y0 - times * y1);
    }
    width = std::abs(x1);
    rows = std::abs(y0);
    shift = y0 < 0 ? -x0 : x0;
    if (width < 1 || rows < 1 || width > (1 << 22) / rows) throw std::runtime_error("no such cell");
  }

  int64_t pixels() const { return width * rows; }
  // Within the brick, row by row.
  size_t place_of(int64_t x, int64_t y) const {
    const int64_t row = (y % rows + rows) % rows, course = (y - row) / rows;
    return size_t(row * width + ((x - course * shift) % width + width) % width);
  }

  int64_t width, rows, shift;
};
