// The stencil of a path: the very pixels that filling or stroking it would paint.
#pragma once

#include "core/geometry/bitmap_form.h"
#include "core/graphics/strokes/stroke.h"

namespace rip {

// How a user path is painted.
struct path_painting {
  FillRule rule = kFillNonzero;
  const stroke_params* stroke = nullptr;  // null for a fill; its path does not count
};

struct placed_form {
  bitmap_form* form = nullptr;  // in the temporary pool
  int32_t x = 0;                // of its top left pixel
  int32_t y = 0;
};

// The form stays null when nothing would be painted, and when its bitmap would take more than
// `limit` bytes. False after an error.
[[nodiscard]] bool upath_cache_make_form(const path_record& path, const path_painting& how,
                                         int64_t limit, placed_form& made);

}  // namespace rip
