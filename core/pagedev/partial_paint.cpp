// Painting a page in parts.
#include "core/pagedev/partial_paint.h"

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/event_hooks.h"
#include "core/pagedev/output/page_render.h"
#include "core/pagedev/page_device.h"

namespace rip {

namespace {

// While a page or a character is in the making there are pointers into the display list.
bool possible() {
  DeviceKind kind = current_gstate->device_kind;
  return (kind == DeviceKind::page || kind == DeviceKind::page_selection) &&
         current_gstate->colorants && !in_page_procedure() && !in_setpagedevice() &&
         !in_erasepage() && dl_page.users == 0 && dl_page_has_objects();
}

bool paint() {
  return dl_commit_object() &&
         run_event_hooks(current_gstate->page_device, EventKind::StartPartialRender) &&
         render_page(plates_of(*current_gstate->colorants), PageRender::part) &&
         dl_page_reset(dl_page.render_band_count, dl_page.render_band_lines,
                       dl_page.bands_per_dl_band, PageReset::partial_render);
}

}  // namespace

bool partial_paint() {
  return possible() && paint();
}

}  // namespace rip
