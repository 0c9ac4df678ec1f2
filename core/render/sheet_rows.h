// Several colorants on one sheet: each is painted by itself, and its ink added at its place.
#pragma once

#include "core/render/band_raster.h"

namespace rip {

// Adds a row of one channel to another, so many pixels to the right. What leaves the row is lost.
void add_row_ink(const BandRaster& raster, const uint8_t* from, uint8_t* to, int32_t shift);

}  // namespace rip
