// Glyphs of Type 42 fonts and of CIDFontType 2: what the rest of the font code sees of TrueType.
#pragma once

#include "core/fonts/glyph_outline.h"
#include "core/graphics/gstate_text.h"

namespace rip {

// In glyph space, where an em is 1.
struct truetype_metrics {
  double advance;
  ps_box box;
  ps_box font_box;  // around all glyphs, as the font file has it
};

// These answer false after raising the error.
[[nodiscard]] bool truetype_glyph_metrics(const gstate_text& text, int32_t glyph,
                                          truetype_metrics& metrics);
// Fitted to the pixels, in device space, in units of `unit` pixels.
[[nodiscard]] bool truetype_glyph_outline(const gstate_text& text, int32_t glyph,
                                          GlyphOutline& outline, double& unit);
// False for a glyph that the font's GlyphDirectory has not been given yet.
bool truetype_has_glyph(const gstate_text& text, int32_t glyph);

// Lets go of fonts that are set up; true when there were any.
bool truetype_purge(size_t kept);
void truetype_init();

}  // namespace rip
