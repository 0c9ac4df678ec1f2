// Type 2 charstrings: the glyph programs of fonts in the Compact Font Format.
#pragma once

#include "core/fonts/font_bytes.h"
#include "core/fonts/glyph_outline.h"
#include "core/graphics/gstate_text.h"

namespace rip {

class GlyphHints;

// Draws the glyph into `outline`. False when the program is broken; the caller raises invalidfont.
// Without hints the points stay where the program puts them.
[[nodiscard]] bool type2_charstring_run(ByteSpan program, const gstate_text& font,
                                        GlyphHints* hints, GlyphOutline& outline);

}  // namespace rip
