// The three screening technologies that an entry of switchscreens can name:
//   { /TDS /name { side for each of four colours } pop pop pop pop }  dispersed dots
//   { /TMS /shape { swap e low c high scale  n x n offsets } pop pop pop pop }  micro screening
//   { /TCS /name { } pop pop pop pop }  chain dots at angles of their own
#pragma once

#include <string_view>
#include <vector>

#include "core/halftone/halftone_form.h"
#include "core/halftone/spots/builtin_spots.h"

namespace rip {

// Cuts a cell into a grid of dots whose smallest specks, of ink and of paper, go one after the
// other rather than all together.
struct tms_shaping {
  int32_t grid = 0;  // 0: no shaping
  bool swap = false;
  double exponent = 0, low = 0, exponent_limit = 0, high = 0, scale = 1;
  std::vector<double> offsets;  // for each square of the grid

  struct Offsets {
    double above, below;  // for values above `high`, and below `low`
  };
  // Takes a place in the cell to that in its square of the grid.
  Offsets locate(int64_t& x, int64_t& y, int64_t n) const;
  double remap(double value, Offsets offsets) const;
};

struct switched_screen {
  Technique technique = Technique::none;
  spot_formula formula = nullptr;  // without one the entry's procedure gives the values
  double side = 0;                 // TDS: of the cell, in pixels
  double angle = 0;                // TCS
  tms_shaping shaping;             // TMS
};

// Reads the entry of a name for the colorant of a process index. Without one of these forms the
// technique stays none. False after raising an error.
[[nodiscard]] bool switched_screen_setup(std::string_view name, int process_index,
                                         switched_screen& screen);

}  // namespace rip
