// Painting tints into rasters of one bit a pixel: the bits come from the bitmap of a screen's
// level, which repeats over the whole page.
#pragma once

#include "core/render/render_context.h"

namespace rip {

// Makes a level between full ink and paper the context's tint.
inline void tint_select(RenderContext& context, const page_screen& screen, uint16_t level) {
  context.tint.tile = screen.tile;
  context.tint.y = INT64_MIN;
  context.tint.level = level;
  context.tint.turns = screen.turns();
  if (!context.tint.turns) context.tint.bitmap = screen.level_bitmap(level, context.tint.hold);
}

// The paint layer's operations for that tint, through the clip mask or without.
const span_layer& tint_paint(bool masked);

// The operations for any level of a screen, after selecting it if it is a tint.
const span_layer& screened_paint(RenderContext& context, const page_screen& screen, uint16_t level,
                                 bool masked);

}  // namespace rip
