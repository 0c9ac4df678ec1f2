// Small patterns, painted once as a brick of their lattice and then laid row by row: a page of
// hatching has half a million tiles.
//
// The rows of a brick are repeated sideways, so that a span is laid in few pieces. A brick is laid
// from a line `top` on downwards, where a course begins.
#pragma once

#include <memory_resource>
#include <span>
#include <vector>

#include "core/geometry/tile_lattice.h"
#include "core/render/plane_paint.h"

namespace rip {

// For rasters of bytes. An object replaces a byte, leaves it, or makes it the larger or the smaller
// of two. However many do so, what comes out is the old byte held between what they make of 0 and
// what they make of 255. So the brick is painted on both.
class LimitBrick {
 public:
  LimitBrick(const lattice_brick& shape, int channels);

  // To paint the brick in: 0 for the lower limits, 1 for the upper ones.
  bitmap_form raster(int which);
  void finish();

  void lay(const RenderContext& context, int32_t top, int32_t y, int32_t x0, int32_t x1) const;
  size_t bytes() const { return 2 * limits_[0].size(); }

 private:
  lattice_brick shape_;
  size_t channels_;
  size_t row_bytes_;
  bool opaque_ = false;
  std::vector<uint8_t> limits_[2];
};

// For everything else: a stencil for each paint. Screens lie on the page and not on the pattern, so
// a tint can't be painted beforehand.
class StencilBrick final : public PaintSink {
 public:
  struct Layer {
    Paint paint;
    uint32_t* words;
  };

  // Nothing is given back to the store.
  StencilBrick(const lattice_brick& shape, std::pmr::memory_resource& store);

  // It is painted as a sink.
  void select(const Paint& paint) override;
  void block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) override;
  void finish();
  // False when the cell has more paints than are worth it.
  bool usable() const { return usable_; }

  // In the order in which they are to be laid.
  std::span<const Layer> layers() const { return {layers_, count_}; }
  // In the paint that the context has; its clip box is lost.
  void lay(RenderContext& context, const Layer& layer, int32_t top, const pixel_box& block) const;
  size_t bytes() const { return count_ * words() * sizeof(uint32_t); }
  static size_t most_bytes(const lattice_brick& shape);

 private:
  static constexpr size_t kMostLayers = 8;

  std::span<Layer> own_layers() { return {layers_, count_}; }
  size_t words() const { return row_words_ * size_t(shape_.height) + 1; }
  uint32_t* row(Layer& layer, int32_t y) const { return &layer.words[size_t(y) * row_words_]; }

  lattice_brick shape_;
  int32_t width_;
  size_t row_words_;
  bool usable_ = true;
  size_t selected_ = 0;
  std::pmr::memory_resource* store_;
  Layer layers_[kMostLayers] = {};
  size_t count_ = 0;
};

}  // namespace rip
