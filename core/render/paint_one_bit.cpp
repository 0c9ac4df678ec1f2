// Spans, blocks and stencils in one-bit rasters.
#include "core/render/paint_one_bit.h"

#include <algorithm>
#include <cstring>

#include "core/geometry/bit_rows.h"
#include "core/render/clip_mask.h"
#include "core/render/stencil_rows.h"

namespace rip {

namespace {

// Sets or clears bits in rows of 32-bit words, for spans, blocks and stencils. one_bit_paint picks
// the functions from a table by ink and mask; the masked ones cut a span into the runs that the
// clip mask lets through. The merge functions wrap the layer below: they point the context at a
// scratch row, dispatch, put the context back and OR the scratch words into the real row. Columns
// become bit positions by adding x_origin.
uint32_t* words(uint8_t* row) {
  return reinterpret_cast<uint32_t*>(row);
}

template <typename Bits>
void span_plain(RenderContext& context, int32_t, int32_t x0, int32_t x1) {
  change_bits<Bits>(words(context.target_row), x0 + context.x_origin, x1 + context.x_origin);
}

template <typename Bits>
void span_masked(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  context.mask->for_runs(
      y, x0, x1, [&](int32_t first, int32_t last) { span_plain<Bits>(context, y, first, last); });
}

template <typename Bits>
void block_plain(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  uint8_t* row = context.target_row;
  for (int32_t y = y0; y <= y1; ++y, row += context.target->bytes_per_row) {
    change_bits<Bits>(words(row), x0 + context.x_origin, x1 + context.x_origin);
  }
}

template <typename Bits>
void block_masked(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  uint8_t* row = context.target_row;
  for (int32_t y = y0; y <= y1; ++y) {
    span_masked<Bits>(context, y, x0, x1);
    // span_masked writes to the context's row, so that row has to move down with y and is put back
    // after the loop.
    context.target_row += context.target->bytes_per_row;
  }
  context.target_row = row;
}

template <typename Bits, bool kMasked>
void form_blit(RenderContext& context, const bitmap_form& form, int32_t x, int32_t y) {
  for_stencil_runs<kMasked>(context, form, x, y, [](const StencilRun& run) {
    for_words(run.first, run.last, [&](int32_t word, uint32_t mask) {
      // A bit changes only where it lies both between the run's ends, by mask, and in the stencil,
      // by inside.
      Bits::apply(run.target[word], mask & run.inside(word));
    });
  });
}

// ---------------------------------------------------------------- the merge layer

void merge_scratch(uint8_t* row, const uint32_t* scratch, int32_t first, int32_t last) {
  for (int32_t word = first; word <= last; ++word) words(row)[word] |= scratch[word];
}

// The layers below draw into a scratch row, whose ink is then added.
void span_merge_or(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  // Both ends are word indices and inclusive: bits 40 to 70 lie in words 1 and 2.
  int32_t first = (x0 + context.x_origin) >> 5, last = (x1 + context.x_origin) >> 5;
  // Whole words are merged later, so ink left here by an earlier span would get into the raster.
  std::fill(context.scratch_row + first, context.scratch_row + last + 1, 0u);
  uint8_t* row = context.target_row;
  context.target_row = reinterpret_cast<uint8_t*>(context.scratch_row);
  span_dispatch(context, y, x0, x1);
  context.target_row = row;
  merge_scratch(row, context.scratch_row, first, last);
}

void form_blit_merge_or(RenderContext& context, const bitmap_form& form, int32_t x, int32_t y) {
  StencilPart part = clip_stencil(form, x, y, context.clip);
  if (part.empty()) return;
  int32_t first = (x + part.left + context.x_origin) >> 5;
  int32_t last = (x + part.right + context.x_origin) >> 5;
  const bitmap_form* target = context.target;
  pixel_box clip = context.clip;
  for (int32_t line = part.top; line <= part.bottom; ++line) {
    std::fill(context.scratch_row + first, context.scratch_row + last + 1, 0u);
    // A target of one row that counts as row `line`, so that the layer below finds the scratch row
    // at the stencil's real position.
    bitmap_form view = *target;
    view.height = 1;
    view.first_row = line;
    view.data = reinterpret_cast<uint8_t*>(context.scratch_row);
    context.target = &view;
    // With the clip cut to this line, the stencil keeps its x and y and yet draws only the row
    // that fits the scratch memory.
    context.clip.y1 = context.clip.y2 = line;
    form_dispatch(context, form, x, y);
    merge_scratch(target->row(line), context.scratch_row, first, last);
  }
  // The target pointed at a view that lived only inside the loop.
  context.target = target;
  context.clip = clip;
}

}  // namespace

const span_layer kOneBitMerge = {span_merge_or, block_as_layer_spans, form_blit_merge_or};

const span_layer& one_bit_paint(bool ink, bool masked) {
  static constexpr span_layer kLayers[2][2] = {
      {{span_plain<ClearBits>, block_plain<ClearBits>, form_blit<ClearBits, false>},
       {span_masked<ClearBits>, block_masked<ClearBits>, form_blit<ClearBits, true>}},
      {{span_plain<SetBits>, block_plain<SetBits>, form_blit<SetBits, false>},
       {span_masked<SetBits>, block_masked<SetBits>, form_blit<SetBits, true>}},
  };
  return kLayers[ink][masked];
}

}  // namespace rip
