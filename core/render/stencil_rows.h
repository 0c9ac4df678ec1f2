// A stencil, row by row, in the words of the one-bit raster that it is painted into.
#pragma once

#include <algorithm>

#include "core/render/clip_mask.h"
#include "core/render/render_context.h"

namespace rip {

// The part of a stencil that lies in the clip box: its pixels left..right of the device rows
// top..bottom.
struct StencilPart {
  int32_t left, right, top, bottom;
  bool empty() const { return left > right || top > bottom; }
};

inline StencilPart clip_stencil(const bitmap_form& form, int32_t x, int32_t y,
                                const pixel_box& clip) {
  return {std::max(clip.x1 - x, 0), std::min(clip.x2 - x, form.width - 1), std::max(clip.y1, y),
          std::min(clip.y2, y + form.height - 1)};
}

// The columns first..last of row y, which the clip lets through.
struct StencilRun {
  uint32_t* target;
  int32_t y, first, last;
  const uint32_t* stencil;
  int32_t word_count;
  int32_t column;  // of the stencil's first pixel

  // The stencil's pixels over a word of the target, which may begin left of it.
  uint32_t inside(int32_t target_word) const {
    int32_t pixel = target_word * 32 - column, word = pixel >> 5, shift = pixel & 31;
    uint32_t high = word >= 0 ? stencil[word] : 0;
    if (shift == 0) return high;
    uint32_t low = word + 1 < word_count ? stencil[word + 1] : 0;
    return high << shift | low >> (32 - shift);
  }
};

template <bool kMasked, typename Function>
inline void for_stencil_runs(const RenderContext& context, const bitmap_form& form, int32_t x,
                             int32_t y, Function&& paint) {
  StencilPart part = clip_stencil(form, x, y, context.clip);
  if (part.empty()) return;
  int32_t origin = context.x_origin, word_count = form.bytes_per_row / 4;
  for (int32_t line = part.top; line <= part.bottom; ++line) {
    const auto* stencil =
        reinterpret_cast<const uint32_t*>(form.data) + int64_t{line - y} * word_count;
    auto* target = reinterpret_cast<uint32_t*>(context.target->row(line));
    auto run = [&](int32_t x0, int32_t x1) {
      paint(StencilRun{target, line, x0 + origin, x1 + origin, stencil, word_count, x + origin});
    };
    if constexpr (kMasked) {
      context.mask->for_runs(line, x + part.left, x + part.right, run);
    } else {
      run(x + part.left, x + part.right);
    }
  }
}

}  // namespace rip
