// Making bricks and laying them.
#include "core/render/pattern_bricks.h"

#include <algorithm>
#include <cstring>

#include "core/geometry/bit_rows.h"
#include "core/render/bit_runs.h"

namespace rip {

namespace {

// Whole bricks.
int32_t widened(const lattice_brick& shape, int32_t least) {
  // Rounds up to a multiple of the width: at least 2048 with a width of 300 gives 2347 / 300 = 7
  // bricks, or 2100.
  return (least + shape.width - 1) / shape.width * shape.width;
}

void hold_between(uint8_t* to, const uint8_t* low, const uint8_t* high, size_t count) {
  using Bytes = uint8_t __attribute__((vector_size(16)));
  auto sixteen = [&](size_t i) {
    Bytes old, least, most;
    std::memcpy(&old, to + i, sizeof old);
    std::memcpy(&least, low + i, sizeof least);
    std::memcpy(&most, high + i, sizeof most);
    // Raised to the lower limit first, then cut to the upper one; where both are equal, the old
    // byte has no influence.
    old = old > least ? old : least;
    old = old < most ? old : most;
    std::memcpy(to + i, &old, sizeof old);
  };
  // Also keeps count - 16 below from wrapping around.
  if (count < sizeof(Bytes)) {
    for (size_t i = 0; i < count; ++i) to[i] = std::min(std::max(to[i], low[i]), high[i]);
    return;
  }
#pragma GCC unroll 4
  // Forty bytes are done from 0, 16 and, by the last call, 24.
  for (size_t i = 0; i < count - sizeof(Bytes); i += sizeof(Bytes)) sixteen(i);
  sixteen(count - sizeof(Bytes));  // doing some twice changes nothing
}

}  // namespace

// ---------------------------------------------------------------- limits

LimitBrick::LimitBrick(const lattice_brick& shape, int channels)
    : shape_(shape),
      channels_(size_t(channels)),
      row_bytes_(size_t(widened(shape, 1024 / channels)) * channels_) {
  // Painting starts from rows of 0 and rows of 255, the two extremes of what the raster may hold.
  // For three channels a width of 100 is repeated to 400 pixels, or 1200 bytes a row.
  limits_[0].assign(row_bytes_ * size_t(shape.height), 0);
  limits_[1].assign(limits_[0].size(), 0xff);
}

bitmap_form LimitBrick::raster(int which) {
  std::vector<uint8_t>& bytes = limits_[which];
  // Shows only the first brick of each row; finish fills the rest.
  return {FormKind::raster, shape_.width, shape_.height, int32_t(row_bytes_), 0,
          bytes.size(),     bytes.data()};
}

void LimitBrick::finish() {
  const size_t brick_bytes = size_t(shape_.width) * channels_;
  for (std::vector<uint8_t>& bytes : limits_) {
    for (uint8_t* row = bytes.data(); row < bytes.data() + bytes.size(); row += row_bytes_) {
      // What is copied doubles each time: with bricks of 300 bytes in a row of 1200, first 300 and
      // then 600. The minimum keeps the last copy inside the row.
      for (size_t done = brick_bytes; done < row_bytes_; done *= 2) {
        std::memcpy(row + done, row, std::min(done, row_bytes_ - done));
      }
    }
  }
  // With equal limits the result no longer depends on the old bytes, so lay can copy.
  opaque_ = limits_[0] == limits_[1];
}

void LimitBrick::lay(const RenderContext& context, int32_t top, int32_t y, int32_t x0,
                     int32_t x1) const {
  // Assumes that y is not above top, as the remainder would be negative.
  const size_t row = size_t((y - top) % shape_.height) * row_bytes_;
  const uint8_t *low = &limits_[0][row], *high = &limits_[1][row];
  uint8_t* to = context.target->row(y) + size_t(x0 + context.x_origin) * channels_;
  size_t left = size_t(x1 - x0 + 1) * channels_;
  // Only the first piece starts inside the row. The later ones start at 0, which fits because a
  // row ends with a whole brick.
  for (size_t from = size_t(shape_.column(x0, y - top)) * channels_; left > 0; from = 0) {
    const size_t count = std::min(left, row_bytes_ - from);
    if (opaque_) {
      std::memcpy(to, low + from, count);
    } else {
      hold_between(to, low + from, high + from, count);
    }
    to += count;
    left -= count;
  }
}

// ---------------------------------------------------------------- stencils

StencilBrick::StencilBrick(const lattice_brick& shape, std::pmr::memory_resource& store)
    : shape_(shape),
      width_(widened(shape, 2048)),
      row_words_(size_t(row_bytes(width_, 1)) / 4),
      store_(&store) {}

size_t StencilBrick::most_bytes(const lattice_brick& shape) {
  // The constructor allocates nothing, so a brick can be made just to ask for its size.
  const StencilBrick empty(shape, *std::pmr::null_memory_resource());
  return kMostLayers * empty.words() * sizeof(uint32_t);
}

// What is combined into bytes would have to keep its order.
void StencilBrick::select(const Paint& paint) {
  // A paint not found gives count_, the index that a new layer will get.
  selected_ = size_t(std::ranges::find(layers(), paint, &Layer::paint) - layers().begin());
  if (selected_ < count_) return;
  // Once false it stays false, and the blocks that follow are ignored.
  usable_ = usable_ && count_ < kMostLayers && !paint.fill.combined;
  if (!usable_) return;
  layers_[count_] = {paint, std::pmr::polymorphic_allocator<uint32_t>(store_).allocate(words())};
  std::fill_n(layers_[count_++].words, words(), 0);
}

// A paint hides the others, unless it only adds ink.
void StencilBrick::block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  if (!usable_) return;
  Layer& own = layers_[selected_];
  for (int32_t y = y0; y <= y1; ++y) {
    for (Layer& other : own_layers()) {
      // Clearing the others, merging layers included, records the order of painting in the bits,
      // so finish may sort the layers.
      if (!own.paint.merge && &other != &own) change_bits<ClearBits>(row(other, y), x0, x1);
    }
    change_bits<SetBits>(row(own, y), x0, x1);
  }
}

void StencilBrick::finish() {
  if (!usable_) return;
  Layer* merging = layers_;  // those come last, and each kind keeps its order
  for (Layer& layer : own_layers()) {
    // Moves a layer that doesn't merge in front of the merging ones met so far: M1 A M2 B becomes
    // A B M1 M2. As selected_ doesn't follow, painting has to be over by now.
    if (!layer.paint.merge) std::rotate(merging++, &layer, &layer + 1);
  }
  for (Layer& layer : own_layers()) {
    for (int32_t y = 0; y < shape_.height; ++y) {
      uint32_t* bits = row(layer, y);
      // Runs are sought only in the first brick, and the copies are set to the right of it.
      for_bit_runs(bits, 0, shape_.width - 1, [&](int32_t first, int32_t last) {
        for (int32_t x = shape_.width; x < width_; x += shape_.width) {
          change_bits<SetBits>(bits, x + first, x + last);
        }
      });
    }
  }
}

void StencilBrick::lay(RenderContext& context, const Layer& layer, int32_t top,
                       const pixel_box& block) const {
  auto* data = reinterpret_cast<uint8_t*>(layer.words);
  const bitmap_form course = {FormKind::bitmap, width_, shape_.height, int32_t(row_words_ * 4), 0,
                              words() * 4,      data};
  context.clip = block;
  // Goes back to the beginning of the course: with top 0, height 10 and y1 23 it starts at 20. The
  // clip box cuts off what sticks out.
  for (int32_t y = block.y1 - (block.y1 - top) % shape_.height; y <= block.y2; y += shape_.height) {
    for (int32_t x = block.x1 - shape_.column(block.x1, y - top); x <= block.x2; x += width_) {
      form_dispatch(context, course, x, y);
    }
  }
}

}  // namespace rip
