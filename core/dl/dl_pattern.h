// A pattern as the painter finds it: the objects of one cell, and where that is repeated.
#pragma once

#include "core/dl/member_list.h"
#include "core/geometry/tile_lattice.h"

namespace rip {

enum class PaintType : uint8_t {
  colored = 1,    // the cell's objects have their own colours; so do shadings
  uncolored = 2,  // they are a stencil for the colour of what is painted with the pattern
  form = 3,       // the bitmap of a screen; painted like a coloured one
};

// So many patterns can lie within each other.
constexpr int kDeepestPattern = 8;

// Lies in the page's pool.
struct dl_pattern {
  PaintType paint_type;
  bool repeats;  // otherwise the cell is painted once, where it is
  int depth;     // 1 when no object of the cell has a pattern
  tile_lattice lattice;
  dl_member_list cell;
  // How often a pixel is painted over, by its own tiles and by those of the patterns in them.
  double overlap = 1;
};

}  // namespace rip
