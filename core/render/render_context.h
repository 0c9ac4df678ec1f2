// The machine that everything is drawn with: a target raster, a clip, and five layers of drawing
// operations.
//
// Painters call only the top active layer, through the three dispatchers. An operation does its
// work and hands what is left to the next active layer below by calling a dispatcher itself. All
// state is in the context, so bands can be drawn side by side.
#pragma once

#include <cstdint>

#include "core/geometry/bitmap_form.h"
#include "core/geometry/pixel_box.h"
#include "core/halftone/page_screens.h"

namespace rip {

struct RenderContext;
class BlockSink;
class ClipMask;
class HiddenFills;
class RunLines;

// x0..x1 of row y, ends included; target_row stands on that row.
using SpanOperation = void (*)(RenderContext& context, int32_t y, int32_t x0, int32_t x1);
// x0..x1 of the rows y0..y1; target_row stands on row y0.
using BlockOperation = void (*)(RenderContext& context, int32_t y0, int32_t y1, int32_t x0,
                                int32_t x1);
// A stencil with its top left pixel at (x, y), cut to the clip box.
using FormOperation = void (*)(RenderContext& context, const bitmap_form& form, int32_t x,
                               int32_t y);

enum SpanLayer : int {
  kPaintLayer = 0,    // the object's own paint
  kMergeLayer = 1,    // combines with what lies below
  kPatternLayer = 2,  // takes what a pattern's cell paints, or the shape that it fills
  kHiddenLayer = 3,   // holds fills back until it is known what hides them
  kCaptureLayer = 4,  // takes spans for a clip mask or a coded form
  kLayerCount = 5,
};

struct span_layer {
  SpanOperation span;
  BlockOperation block;
  FormOperation form;
};

// What is written into a raster with more than two levels.
struct FillValue {
  // The last is for pixels of light: what is combined is kept, and black below keeps the rest dark.
  enum Combine : uint8_t { keep, larger, smaller, keep_black };

  uint8_t bytes[4];  // for each channel of the pixel, as they are stored
  uint8_t combined;  // bit i: channel i is combined with what is stored there
  Combine combine;

  bool keeps() const { return combine == keep || combine == keep_black; }
  bool operator==(const FillValue&) const = default;
};

// What a tint is painted with in a raster of one bit a pixel.
struct TintRegisters {
  screen_tile tile;
  const uint32_t* bitmap = nullptr;  // of the level
  LevelHold hold;
  const int16_t* turns = nullptr;  // of the screen, in place of a bitmap
  uint16_t level = 0;
  // The row of the tile that was needed last: the next span mostly lies on it, or just below.
  int64_t y = INT64_MIN;
  tile_row row = {};
};

struct RenderContext {
  const bitmap_form* target;  // the raster being drawn
  const ClipMask* mask;       // what the masked operations draw through
  HiddenFills* hidden;        // where the hidden layer holds its spans
  BlockSink* sink;            // what the pattern layer draws to
  RunLines* runs;             // what the paint layer draws to, in place of a raster
  pixel_box clip;             // painters draw nothing outside
  int32_t x_origin;           // added to every x to find its place in a row
  uint8_t* target_row;
  uint32_t* scratch_row;  // as long as a row of the target, for the merge layer

  span_layer layers[kLayerCount];
  uint32_t active;  // bit i: layer i is installed
  int span_level;   // the layer that the next call reaches
  int block_level;
  int form_level;

  FillValue fill;
  const PageScreens* screens;  // of run lines, and of a raster of one bit a pixel
  TintRegisters tint;

  void place(int32_t y) { target_row = target->row(y); }
};

void span_dispatch(RenderContext& context, int32_t y, int32_t x0, int32_t x1);
void block_dispatch(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1);
void form_dispatch(RenderContext& context, const bitmap_form& form, int32_t x, int32_t y);

void layer_install(RenderContext& context, SpanLayer layer, const span_layer& operations);

// Operations for layers that only know spans.
void block_as_layer_spans(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1);
void form_as_layer_spans(RenderContext& context, const bitmap_form& form, int32_t x, int32_t y);

}  // namespace rip
