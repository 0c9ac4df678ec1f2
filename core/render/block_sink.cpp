// The layer that hands everything to a sink.
#include "core/render/block_sink.h"

#include "core/render/clip_mask.h"

namespace rip {

namespace {

// Turns what a context draws into calls of BlockSink::block, a span being a block whose y0 equals
// y1. sink_install puts in a pattern layer that either passes everything on or first cuts spans at
// the clip mask, so that one span can give several calls or none.
constexpr bitmap_form kNoRaster = {};

void span_to_sink(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  context.sink->block(y, y, x0, x1);
}

void block_to_sink(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  context.sink->block(y0, y1, x0, x1);
}

void span_to_sink_masked(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  context.mask->for_runs(
      y, x0, x1, [&](int32_t first, int32_t last) { context.sink->block(y, y, first, last); });
}

}  // namespace

void sink_install(RenderContext& context, BlockSink& sink, bool masked) {
  static constexpr span_layer kLayers[2] = {
      {span_to_sink, block_to_sink, form_as_layer_spans},
      {span_to_sink_masked, block_as_layer_spans, form_as_layer_spans}};
  context.target = &kNoRaster;
  // Only the address is kept, so the sink must outlive the drawing.
  context.sink = &sink;
  context.active = 0;
  layer_install(context, kPatternLayer, kLayers[masked]);
}

}  // namespace rip
