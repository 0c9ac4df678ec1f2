// Fills held back, one span for each row of a band, until it is known what hides them.
//
// Blends made by hand and tints over tints paint every pixel many times. Here each fill cuts out of
// the one before what it hides, and only the rest is ever written.
#pragma once

#include "core/render/render_context.h"
#include "memory/pool_or_heap.h"

namespace rip {

class HiddenFills {
 public:
  explicit HiddenFills(mm_pool* pool) : pool_(pool) {}
  ~HiddenFills() { release(); }
  HiddenFills(const HiddenFills&) = delete;
  HiddenFills& operator=(const HiddenFills&) = delete;
  [[nodiscard]] bool allocate(int32_t lines);  // of a band; false without memory
  bool allocated() const { return rows_; }

  void start_band();
  // What the row held before is painted where it stays in sight.
  void hold(RenderContext& context, int32_t y, int32_t x0, int32_t x1);
  // Paints all that is held, through the paint layer as it was installed for it.
  void flush(RenderContext& context);
  // For rasters of one bit a pixel: the paint layer to have below the hidden one. The fill value
  // then holds a tint level. What is held under another screen is painted first.
  span_layer screened_paint_layer(RenderContext& context, const page_screen& screen,
                                  uint16_t level);

 private:
  struct HeldSpan {
    int32_t first;
    int32_t last;
    uint8_t bytes[4];
  };

  static constexpr HeldSpan kNothing = {INT32_MAX, INT32_MIN, {}};

  void release();
  static void paint_held_level(RenderContext& context, int32_t y, int32_t x0, int32_t x1);

  mm_pool* pool_;
  const page_screen* screen_ = nullptr;
  HeldSpan* rows_ = nullptr;
  int32_t lines_ = 0;
  int32_t top_ = 0;  // around the rows that hold something, counted in the band
  int32_t bottom_ = -1;
};

// The hidden layer's operations, for fills that replace every channel of a pixel. They hold only
// what the clip mask lets through, so the paint layer below them is the unmasked one.
span_layer hidden_fill_layer(bool masked);

}  // namespace rip
