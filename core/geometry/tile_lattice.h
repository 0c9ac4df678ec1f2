// The places at which a pattern's cell is repeated: origin + i x_step + j y_step for all whole i
// and j, each taken down to a whole pixel. They are counted from the page's origin, so a tile lies
// where it lies whichever part of the page is looked at.
#pragma once

#include <optional>

#include "core/geometry/pixel_box.h"
#include "core/geometry/points.h"

namespace rip {

// To be compared with the area of a lattice.
inline double pixels_in(const pixel_box& box) {
  return (box.x2 + 1.0 - box.x1) * (box.y2 + 1.0 - box.y1);
}

// Steps of whole pixels lay the same picture over the page as a wall of bricks does, each course of
// which lies `shift` pixels to the right of the one above.
struct lattice_brick {
  int32_t width;
  int32_t height;
  int32_t shift;  // less than the width

  // The column of a brick that lies on a pixel of the page; neither coordinate is negative.
  int32_t column(int32_t x, int32_t y) const {
    return static_cast<int32_t>((x + int64_t{y / height} * (width - shift)) % width);
  }
};

struct tile_lattice {
  ps_point x_step;
  ps_point y_step;
  ps_point origin;

  // Pixels for each tile.
  double area() const;
  // Null unless the steps are whole pixels and the brick is small enough to be kept.
  std::optional<lattice_brick> brick() const;
};

// The tiles in which some of a cell comes to lie in a window, always in the same order. The lattice
// has an area.
class TileWalk {
 public:
  TileWalk(const tile_lattice& lattice, const pixel_box& cell, const pixel_box& window);

  // False when all rows of tiles are done.
  bool next_row();
  // Of the row: by how much the cell is moved.
  bool next_tile(int32_t& dx, int32_t& dy);

 private:
  void narrow_row(double start, double step, double low, double high);

  const tile_lattice& lattice_;
  ps_box reach_;    // of the places that count, from the origin; the upper ends are excluded
  ps_point whole_;  // the origin's pixel
  double j_, last_j_;
  double i_ = 0, last_i_ = -1;
};

}  // namespace rip
