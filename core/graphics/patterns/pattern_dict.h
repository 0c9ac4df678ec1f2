// What a pattern dictionary says, and what makepattern adds to it as its Implementation.
#pragma once

#include "core/dl/dl_pattern.h"
#include "core/graphics/patterns/cell_geometry.h"
#include "core/interp/object.h"

namespace rip {

struct pattern_keys {
  bool is_shading = false;
  PaintType paint_type = PaintType::colored;
  tiling_keys tiling = {};
  ps_object content = ps_null();  // PaintProc or Shading
};

[[nodiscard]] bool pattern_keys_read(const ps_object& dict, pattern_keys& keys);

struct pattern_implementation {
  int32_t serial;
  ps_object gstate;  // that the cell is painted in
  tile_lattice lattice;
  double width, height;         // of the cell, in pixels
  ps_object given_matrix;       // the operand of makepattern
  ps_object matrix_in_default;  // from pattern space to default user space
  bool imposed;                 // made on a page that is placed on a sheet
};

// An array in the current VM.
[[nodiscard]] bool pattern_implementation_write(const pattern_implementation& values,
                                                ps_object& array);
// That of the dictionary. False, without an error, when there is none or makepattern can't have
// made it: jobs can write to it.
bool pattern_implementation_read(const ps_object& dict, pattern_implementation& values);

// Makes the current graphics state that of the cell.
[[nodiscard]] bool pattern_cell_enter(const pattern_keys& keys, const ps_matrix& to_device,
                                      pattern_implementation& values);

}  // namespace rip
