// The glyphs of CIDFontType 4: bitmaps that a job adds and removes. They stay for as long as their
// font does; the character cache only holds what was drawn from them.
#pragma once

#include "core/fonts/glyph_metrics.h"
#include "core/fonts/glyph_outline.h"

namespace rip {

struct bitmap_glyph {
  int32_t cid;
  glyph_metrics metrics;    // in glyph space a pixel is 1; the box is the bitmap's
  PoolArray<uint8_t> rows;  // from the lowest y up, padded to whole bytes
  bitmap_glyph* next = nullptr;

  // A rectangle for each run of pixels. False after VMerror.
  [[nodiscard]] bool to_outline(GlyphOutline& outline) const;
};

// Null when the font has none for the CID.
const bitmap_glyph* bitmap_cid_glyph_source(int32_t fid, int32_t cid);

void bitmap_glyphs_init();

}  // namespace rip
