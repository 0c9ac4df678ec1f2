// Type 1 charstrings: the glyph programs of Type 1 fonts.
#pragma once

#include <span>

#include "core/fonts/glyph_outline.h"
#include "core/graphics/gstate_text.h"

namespace rip {

class GlyphHints;

// Draws the glyph into `outline`. False when the program is broken; the caller raises invalidfont.
// Without hints the points stay where the program puts them.
[[nodiscard]] bool type1_charstring_run(std::span<const uint8_t> program, const gstate_text& font,
                                        GlyphHints* hints, GlyphOutline& outline);

}  // namespace rip
