// How the cell of a tiling pattern lies on the device.
#pragma once

#include "core/geometry/matrix.h"
#include "core/geometry/tile_lattice.h"

namespace rip {

// In pattern space.
struct tiling_keys {
  int32_t tiling_type;  // 1: steps of whole pixels; 2: exact ones; 3: multiples of 32 pixels
  ps_box box;
  double x_step;
  double y_step;
};

struct cell_geometry {
  ps_matrix matrix;  // from pattern space to the cell's own pixels, which begin at (0, 0)
  tile_lattice lattice;
  double width;
  double height;
};

// The matrix leads from pattern space to device space.
cell_geometry cell_geometry_of(const tiling_keys& keys, ps_matrix matrix);

}  // namespace rip
