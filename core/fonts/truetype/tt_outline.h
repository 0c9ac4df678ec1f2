// From the quadratic contours of a fitted glyph to the lines and cubic curves of an outline.
#pragma once

#include "core/fonts/glyph_outline.h"
#include "core/fonts/truetype/tt_font.h"
#include "core/fonts/truetype/tt_machine.h"

namespace rip {

// To a pixel: finer than the points, for the thirds that lie between them.
constexpr int32_t kTtOutlineUnits = 256;

// Turns the points as the size's shape says, and appends them. False after VMerror.
[[nodiscard]] bool tt_emit_glyph(const TtFont& font, const TtSize& size, const TtZone& glyph,
                                 GlyphOutline& outline);

}  // namespace rip
