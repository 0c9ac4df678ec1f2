// The machine that everything is drawn with: a target raster, a clip, and five layers of drawing
// operations.
//
// Painters call only the top active layer, through the three dispatchers. An operation does its
// work and hands what is left to the next active layer below by calling a dispatcher itself. All
// state is in the context, so bands can be drawn side by side.
#pragma once

#include <cstdint>

#include "core/graphics/clip.h"
#include "core/render/bitmap_form.h"

namespace rip {

struct RenderContext;

// x0..x1 of row y, ends included; target_row and mask_row stand on that row.
using SpanOperation = void (*)(RenderContext& context, int32_t y, int32_t x0, int32_t x1);
// x0..x1 of the rows y0..y1; target_row and mask_row stand on row y0.
using BlockOperation = void (*)(RenderContext& context, int32_t y0, int32_t y1, int32_t x0,
                                int32_t x1);
// A stencil with its top left pixel at (x, y); clips itself.
using FormOperation = void (*)(RenderContext& context, const bitmap_form& form, int32_t x,
                               int32_t y);

enum SpanLayer : int {
  kPaintLayer = 0,    // the object's own paint
  kMergeLayer = 1,    // combines with what lies below
  kPatternLayer = 2,  // repeats a pattern cell
  kHiddenLayer = 3,   // holds fills back until it is known what hides them
  kCaptureLayer = 4,  // builds clip masks and run-length forms
  kLayerCount = 5,
};

struct span_layer {
  SpanOperation span;
  BlockOperation block;
  FormOperation form;
};

// What the paint layer of a raster with more than two levels writes.
struct FillValue {
  uint8_t bytes[4];  // one for each channel of the pixel, as they are stored
  uint8_t combined;  // bit i: channel i is combined with what is stored
  enum Combine : uint8_t { keep, larger, smaller } combine;
};

struct RenderContext {
  const bitmap_form* target;  // the raster being drawn
  const bitmap_form* mask;    // the clip mask, shaped like the target; null without one
  pixel_box clip;             // nothing is drawn outside; painters clip before they call
  int32_t x_origin;           // added to every x to find its place in the row
  uint8_t* target_row;
  const uint8_t* mask_row;
  uint32_t* scratch_row;  // as long as a row of the target

  span_layer layers[kLayerCount];
  uint32_t active;  // bit i: layer i is installed
  int span_level;   // the layer that the next call reaches
  int block_level;
  int form_level;

  FillValue fill;
};

void span_dispatch(RenderContext& context, int32_t y, int32_t x0, int32_t x1);
void block_dispatch(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1);
void form_dispatch(RenderContext& context, const bitmap_form& form, int32_t x, int32_t y);

void layer_install(RenderContext& context, SpanLayer layer, const span_layer& operations);
void layer_remove(RenderContext& context, SpanLayer layer);

}  // namespace rip
