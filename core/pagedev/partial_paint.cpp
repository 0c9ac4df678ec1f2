// Painting a page in parts.
#include "core/pagedev/partial_paint.h"

#include <algorithm>

#include "core/devices/monitor_output.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/prepare_paint.h"
#include "core/dl/vignettes/vignette.h"
#include "core/fonts/character_cache.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/protected_call.h"
#include "core/images/image_memory.h"
#include "core/interp/errors.h"
#include "core/interp/event_hooks.h"
#include "core/pagedev/output/page_render.h"
#include "core/pagedev/output/plate_choice.h"
#include "core/pagedev/page_device.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/trapping/trapping.h"
#include "memory/mm.h"

namespace rip {

namespace {

// Once the colorants of a sheet are together, later marks can't cover one of them alone.
bool has_sheets(const colorant_set& colorants) {
  return std::ranges::any_of(plates_of(colorants).plates, [](const Plate& plate) {
    return plate.sheet || !plate.shown.empty();
  });
}

// While a page or a character is in the making there are pointers into the display list.
bool possible() {
  DeviceKind kind = current_gstate->device_kind;
  return (kind == DeviceKind::page || kind == DeviceKind::page_selection) &&
         current_gstate->colorants && !in_page_procedure() && !in_setpagedevice() &&
         !page_frame.erasing && recombine_can_go_on_without_plates() && dl_page.users == 0 &&
         (dl_page_has_objects() || recombine_is_undecided()) &&
         !has_sheets(*current_gstate->colorants);
}

// The objects, and what they keep elsewhere until they are painted.
size_t memory_of_page() {
  return mm_pool_size(mm_pool_dl) - mm_pool_free_size(mm_pool_dl) + image_memory.held() +
         char_cache_memory();
}

// A paint goes over the whole page, so it waits until there is something to gain.
bool worthwhile() {
  constexpr size_t kEnough = 4 << 20;
  return memory_of_page() >= std::min(mm_base_commit() / 32, kEnough);
}

bool paint() {
  if (!recombine_go_on_without_plates() || !end_vignette_run() || !dl_commit_object() ||
      !run_hooks_protected(EventKind::StartPartialRender) || !end_vignette_run())
    return false;
  page_settle_ground();
  note_marks_of_part(*current_gstate->colorants);
  return render_page(rasters_of(*current_gstate->colorants), PageRender::part) &&
         dl_page_reset(dl_page.render_band_count, dl_page.render_band_lines,
                       dl_page.bands_per_dl_band, PageReset::partial_render);
}

}  // namespace

bool partial_paint() {
  // A trap may lie below objects that come long before its neighbour.
  if (trapping_is_active()) {
    monitor_printf("%%%%[ Error: Cannot partial paint when using Seamfold ]%%%%\n");
    return raise_error(PsError::VMerror);
  }
  return possible() && paint();
}

bool partial_paint_for_memory(bool has_failed) {
  return (has_failed || mm_low_forbidden(kNoWholeArena | kNoReserves)) && !trapping_is_active() &&
         possible() && worthwhile() && paint();
}

}  // namespace rip
