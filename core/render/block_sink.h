// Drawing that goes to somebody who deals with it, instead of into a raster.
#pragma once

#include "core/render/render_context.h"

namespace rip {

class BlockSink {
 public:
  // x0..x1 of the rows y0..y1.
  virtual void block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) = 0;

 protected:
  ~BlockSink() = default;
};

// Makes the sink all that the context draws to, through its clip mask or without. The context needs
// no raster then.
void sink_install(RenderContext& context, BlockSink& sink, bool masked);

}  // namespace rip
