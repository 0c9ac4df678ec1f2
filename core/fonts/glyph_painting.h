// What becomes of the outline of a glyph, whatever kind of font has made it.
#pragma once

#include "core/fonts/character.h"
#include "core/fonts/glyph_metrics.h"
#include "core/fonts/glyph_outline.h"

namespace rip {

// Whether charstrings of the font are fitted to the pixels.
bool wants_hints(const gstate_text& text);

// Makes it the character's entry, or paints or collects it. `text` is the font as the glyph sees
// it; the linear part of `to_device` is for the outline's points.
[[nodiscard]] bool char_finish_outline(Character& character, const gstate_text& text,
                                       const GlyphOutline& outline, const ps_matrix& to_device,
                                       const glyph_metrics& metrics);

}  // namespace rip
