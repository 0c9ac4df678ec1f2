// The range of a page that is not bare.
#include "core/pagedev/output/page_trim.h"

#include <algorithm>
#include <span>

#include "core/dl/display_list.h"
#include "core/pagedev/band_geometry.h"
#include "core/pagedev/output/page_output.h"
#include "core/pagedev/page_device.h"

namespace rip {
namespace {

// The display list forgets it with the part of the page that has been rendered.
bool erased_with_ink = false;

// What erases is no mark, whatever its colour.
bool erases_with_ink(const dl_band& band) {
  for (const dl_node* node = band.head; node; node = node->next) {
    const dl_object& object = *node->object;
    if (node != band.head && !(object.flags & kDlErasePaint)) continue;
    const ColorKind kind = object.color->kind;
    if (kind != ColorKind::black && kind != ColorKind::none) return true;
  }
  return false;
}

}  // namespace

bool announce_trim(const PagePlates& plates) {
  erased_with_ink =
      (erased_with_ink && dl_page_is_rendered_in_parts()) ||
      std::ranges::any_of(std::span(dl_page.bands, size_t(dl_page.band_count)), erases_with_ink);
  // On a sheet each colorant lies somewhere else.
  const bool whole = erased_with_ink || std::ranges::any_of(plates.plates, &Plate::sheet);
  const pixel_box& marked = dl_page.marked;
  int32_t lines = page_device.trim_page ? trim_step() : std::max(page_raster.lines, 1);
  int32_t start = 0, end = page_raster.height - 1;
  if (!whole && marked.y1 <= marked.y2) {
    start = std::max(marked.y1, 0) / lines * lines;
    end = std::min<int64_t>(end, (int64_t{marked.y2} / lines + 1) * lines - 1);
  }
  return page_output_set_boolean("TrimPage", page_device.trim_page) &&
         page_output_set("TrimStart", start) && page_output_set("TrimEnd", end);
}

}  // namespace rip
