// How a page is cut into bands: as high as the band memory allows, and how many of them share a
// display-list band.
#pragma once

#include "core/pagedev/output/plates.h"
#include "core/render/band_raster.h"

namespace rip {

// The raster of the current page device.
extern BandRaster page_raster;

// What is left out of a page that is trimmed goes by steps of so many lines, however high its bands
// are. They are whole bands.
int32_t trim_step();

// Cuts a raster of this size, starts an empty display list for it, and tells the page output
// controller. False after VMerror when not even one line fits, and after errors of the controller.
[[nodiscard]] bool band_params_setup(int32_t width, int32_t height, const PagePlates& plates);

// For a page that has got more channels than its device began with. The bands keep their height.
// False without memory.
[[nodiscard]] bool fit_raster(const PagePlates& plates);

// Tells the page output controller. It takes that for the beginning of other pages.
[[nodiscard]] bool announce_raster(const BandRaster& raster, const PagePlates& plates,
                                   bool partial = false);

// Whether the controller gets the bitmaps of an accelerator. One that wants rasters gets only the
// whole page.
bool screened_early(bool partial);
// Bits of a sample, as the controller gets them.
int32_t delivered_depth(const BandRaster& raster, bool partial);

}  // namespace rip
