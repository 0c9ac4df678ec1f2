// How the page lies on its device: what painting needs to know of it. The page device writes this.
#pragma once

#include <cstdint>

#include "core/geometry/pixel_box.h"

namespace rip {

struct page_frame_record {
  // The installation whose raster there is. The current graphics state may belong to an older one:
  // the null device keeps the serial of the page that it was chosen on.
  uint32_t serial = 0;
  double resolution_x = 72;  // pixels an inch
  double resolution_y = 72;
  // So many pixels either way become one when a smoothed page leaves. Bands have a multiple of it.
  int32_t resampling_factor = 1;
  // Its place in the raster, which may have the media's margins around it.
  pixel_box page = {0, 0, INT32_MAX, INT32_MAX};
  bool imposition = false;
  bool takes_sheet_marks = false;  // from where a page outside the selected ones leaves its place
  bool mirror_print = false;
  bool erasing = false;       // the erase fill is being painted
  bool covered = false;       // by the fill that is being prepared, which is as good as erasing
  bool painted = false;       // its paper is such a fill, and no ink has been named since
  bool unmarked = false;      // nothing has been painted on that yet
  bool marks_on_ink = false;  // the first mark on it is painted as on a negative
  bool spots_on_ink = false;  // so is the first in an ink that was named
  bool negative = false;      // the transfer functions have turned its paper into ink
};
inline page_frame_record page_frame;

}  // namespace rip
