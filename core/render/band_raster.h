// How the pixels of a page lie in its bands.
#pragma once

#include <cstdint>

#include "core/dl/dl_color.h"
#include "core/geometry/bitmap_form.h"

namespace rip {

struct BandRaster {
  int32_t width;
  int32_t height;
  int32_t lines;    // of a band; the last one may have fewer
  bool one_bit;     // a set bit is ink
  int8_t channels;  // bytes of a pixel: 1, or 3 or 4 when its colorants lie side by side
  bool light;       // bytes hold light, 255 being paper; otherwise 255 is full ink
  int32_t bytes_per_row;
  uint16_t run_top_level;  // of a page of run lines, which has no rows; else 0

  int32_t band_count() const { return lines ? (height + lines - 1) / lines : 0; }
  size_t plane_bytes() const { return size_t(bytes_per_row) * size_t(lines); }
};

// The colorants painted together: one, or those of a pixel. kNoColorant fills empty places.
struct ColorantPlane {
  int32_t colorants[4] = {kNoColorant, kNoColorant, kNoColorant, kNoColorant};
  bool background = false;  // takes only the objects that are painted in it
  // In run lines:
  int32_t first_channel = 0;
  int32_t run_screen = -1;  // of runs that have no screen of their own
};

}  // namespace rip
