// Painting into rasters of one bit a pixel, where a set bit is ink.
#pragma once

#include "core/render/render_context.h"

namespace rip {

// The paint layer's operations for full ink and for paper, through the clip mask or without.
const span_layer& one_bit_paint(bool ink, bool masked);

// The merge layer: whatever the layers below write, the raster only gains ink.
extern const span_layer kOneBitMerge;

}  // namespace rip
