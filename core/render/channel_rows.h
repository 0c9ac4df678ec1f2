// Rows of pixels whose channels have been painted one by one.
#pragma once

#include <span>

#include "core/render/band_raster.h"

namespace rip {

// From the planes of a band, one behind the other, to pixels that have their channels side by side.
// `scratch` has room for the band.
void weave_planes(const BandRaster& raster, size_t channels, std::span<uint8_t> band,
                  uint8_t* scratch);
// The way back.
void unweave_planes(const BandRaster& raster, size_t channels, std::span<uint8_t> band,
                    uint8_t* scratch);

// Adds an ink that has been painted as the first channel of `from` to all channels of a plane of
// the same size, each of which takes that share of it. One bit takes all or nothing.
void add_shown_ink(const BandRaster& raster, std::span<const float> shares, const uint8_t* from,
                   std::span<uint8_t> to);

}  // namespace rip
