// Filling small glyphs: a pixel belongs to the glyph when its centre does, so that text is no
// bolder than it was drawn, and what is thinner than a pixel is one pixel thin rather than gone.
#pragma once

#include "core/geometry/bitmap_form.h"
#include "core/graphics/paths/path.h"

namespace rip {

// Into a cleared form whose top left pixel is (x, y) of the path. Curves are flattened with the
// tolerance in force. It polls. False after raising an error.
[[nodiscard]] bool glyph_fill(const path_record& path, int32_t x, int32_t y,
                              const bitmap_form& form);

}  // namespace rip
