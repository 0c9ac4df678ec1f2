// Painting into rasters of eight bits a channel: one, three or four channels to a pixel.
#pragma once

#include "core/render/render_context.h"

namespace rip {

// The paint layer's operations for the context's fill value, through the clip mask or without.
// Those for the fill value as it is now: whether it combines with what is stored decides.
span_layer level_paint(const RenderContext& context, int channels, bool masked);

// The whole raster in the context's fill value.
void fill_raster(const RenderContext& context, int channels);

// So many pixels of a row, which has three or four channels.
void fill_pixel_run(uint8_t* row, int32_t x, int32_t count, const FillValue& fill, int channels);

}  // namespace rip
