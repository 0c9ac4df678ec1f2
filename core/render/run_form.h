// Stencils as runs of pixels: what large characters and cached paths are kept as, since most of
// their bits are 0 and most of their rows are like the row above.
#pragma once

#include "core/geometry/edge_list.h"
#include "core/render/render_context.h"

namespace rip {

// The stencil in fewer bytes, or null when it would not be smaller or memory has run out. The old
// one stays the caller's.
[[nodiscard]] bitmap_form* form_compress(mm_pool* pool, const bitmap_form& form);
// The same for a code of fewer bytes than these.
[[nodiscard]] bitmap_form* form_compress(mm_pool* pool, const bitmap_form& form, size_t limit);

// A shape as a stencil whose top left pixel is that of the box; null after VMerror.
[[nodiscard]] bitmap_form* form_from_edges(mm_pool* pool, const edge_list& edges, FillFlags rule,
                                           const pixel_box& box);

// Draws a stencil of either kind through the layers.
void draw_form(RenderContext& context, const bitmap_form& form, int32_t x, int32_t y);

}  // namespace rip
