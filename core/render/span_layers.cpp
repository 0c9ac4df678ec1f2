// How a drawing call travels down the layers.
#include <algorithm>
#include <bit>

#include "core/render/bit_runs.h"
#include "core/render/render_context.h"

namespace rip {

namespace {

// The highest active layer below this one. The paint layer is always there, so that every layer has
// one below it.
int layer_below(const RenderContext& context, int layer) {
  // With layers 0, 1 and 3 active, 3 leads to 1 and 1 to 0; layer 0 leads to itself.
  return std::bit_width((context.active & ((1u << layer) - 1)) | 1) - 1;
}

void select_top(RenderContext& context) {
  context.span_level = context.block_level = context.form_level = layer_below(context, kLayerCount);
}

}  // namespace

// The level is lowered during the call, so that a layer which passes its span on through here
// reaches the next one below, not itself.
void span_dispatch(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  int layer = context.span_level;
  context.span_level = layer_below(context, layer);
  context.layers[layer].span(context, y, x0, x1);
  context.span_level = layer;
}

// An operation may break its work into pieces of the kinds before it, which reach its own layer.
void block_dispatch(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  // Both levels go back to what the caller had, since it may itself be a layer's operation in
  // mid-call.
  int layer = context.block_level, spans = context.span_level;
  context.span_level = layer;
  context.block_level = layer_below(context, layer);
  context.layers[layer].block(context, y0, y1, x0, x1);
  context.block_level = layer;
  context.span_level = spans;
}

void form_dispatch(RenderContext& context, const bitmap_form& form, int32_t x, int32_t y) {
  int layer = context.form_level, spans = context.span_level, blocks = context.block_level;
  context.span_level = context.block_level = layer;
  context.form_level = layer_below(context, layer);
  context.layers[layer].form(context, form, x, y);
  context.form_level = layer;
  context.span_level = spans;
  context.block_level = blocks;
}

// All three levels return to the top here, so this belongs before drawing: within a dispatch the
// saved levels would be put back over them.
void layer_install(RenderContext& context, SpanLayer layer, const span_layer& operations) {
  context.layers[layer] = operations;
  context.active |= 1u << layer;
  select_top(context);
}

// Expects target_row at row y0 and moves it along with y; the caller finds it unchanged
// afterwards.
void block_as_layer_spans(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  uint8_t* row = context.target_row;
  for (int32_t y = y0; y <= y1; ++y) {
    span_dispatch(context, y, x0, x1);
    context.target_row += context.target->bytes_per_row;
  }
  context.target_row = row;
}

void form_as_layer_spans(RenderContext& context, const bitmap_form& form, int32_t x, int32_t y) {
  const pixel_box& clip = context.clip;
  int32_t first = std::max(y, clip.y1);
  int32_t last = std::min(y + form.height - 1, clip.y2);
  // In the form's own pixels, both ends included: at x = 10 with a width of 8, a clip of 14..20
  // leaves 4..7, which is 14..17 on the device.
  int32_t left = std::max(clip.x1 - x, 0);
  int32_t right = std::min(clip.x2 - x, form.width - 1);
  if (left > right) return;
  uint8_t* row = context.target_row;
  for (int32_t line = first; line <= last; ++line) {
    context.place(line);
    const auto* words =
        reinterpret_cast<const uint32_t*>(form.data) + int64_t{line - y} * (form.bytes_per_row / 4);
    for_bit_runs(words, left, right,
                 [&](int32_t x0, int32_t x1) { span_dispatch(context, line, x + x0, x + x1); });
  }
  context.target_row = row;
}

}  // namespace rip
