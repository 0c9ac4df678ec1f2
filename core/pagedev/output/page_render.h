// Rendering a whole page: every separation, band by band, and its delivery.
#pragma once

#include "core/pagedev/output/plates.h"
#include "core/render/band_raster.h"

namespace rip {

// Takes the memory for rendering bands of this raster, so many planes at a time, in place of what
// was taken before. It is kept, so that a page can be rendered when there is no memory left for its
// objects. False after VMerror.
[[nodiscard]] bool render_memory_setup(const BandRaster& raster, int32_t planes);
void render_memory_release();

enum class PageRender {
  part,  // more will be painted over what this leaves in the page buffer
  copy,  // goes out, but the same page will be rendered again
  last,
};
[[nodiscard]] bool render_page(const PagePlates& plates, PageRender purpose);

// Throws away what such renders have left, when the page is erased instead of completed.
void discard_partial_pages();

}  // namespace rip
