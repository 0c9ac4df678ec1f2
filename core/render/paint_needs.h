// What the objects of a page ask of a painter's scratch memory, so that it can have all of that
// before the first band.
#pragma once

#include <span>

#include "core/dl/display_list.h"

namespace rip {

// Each is the most that any one object has, unless it says otherwise.
struct PaintNeeds {
  size_t edge_chains = 0;     // of a fill or a clip
  size_t image_blocks = 0;    // of all images together
  size_t pixel_bytes = 0;     // as an image is stored
  size_t image_channels = 0;  // of its expander
  int pattern_depth = 0;
};

PaintNeeds paint_needs(std::span<const dl_band> bands);

}  // namespace rip
