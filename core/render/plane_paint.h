// What a colour comes to in the plane that is being painted.
#pragma once

#include "core/render/block_sink.h"

namespace rip {

struct Paint {
  FillValue fill;
  // In rasters of one bit a pixel:
  const page_screen* screen;
  uint16_t level;
  bool merge;  // ink is only added
  // In run lines, beside the screen: for each channel its level, or kUnpaintedLevel.
  uint16_t levels[4];

  bool paper() const { return !screen || level >= screen->top_level; }
  bool full_ink() const { return screen && level == 0; }
  bool operator==(const Paint&) const = default;
};

// Takes what a painter without a raster paints.
class PaintSink : public BlockSink {
 public:
  // For the blocks that follow.
  virtual void select(const Paint& paint) = 0;

 protected:
  ~PaintSink() = default;
};

}  // namespace rip
