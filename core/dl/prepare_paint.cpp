// Preparing the page device to paint.
#include "core/dl/prepare_paint.h"

#include <utility>

#include "core/colour/color_chain.h"
#include "core/colour/color_setup.h"
#include "core/colour/tones/inverted_transfer.h"
#include "core/dl/clip_states.h"
#include "core/dl/display_list.h"
#include "core/dl/pattern_cells.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/protected_call.h"
#include "core/halftone/halftone_install.h"
#include "core/interp/event_hooks.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/separation/added_colorants.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/separation_detection.h"

namespace rip {

namespace {

// The first painting of a page runs these; what they paint themselves is not the first.
bool start_painting() {
  static bool running;
  if (running) return true;
  running = true;
  bool done = run_hooks_protected(EventKind::StartPainting);
  running = false;
  set_event_hook_flag(EventKind::StartPainting, false);
  return done;
}

// The first mark tells whether the job turns more around than the paper.
bool note_paper_or_mark() {
  if (page_frame.covered) return page_note_paper();
  return !std::exchange(page_frame.unmarked, false) ||
         page_is_negative(*current_gstate, page_frame.marks_on_ink);
}

bool prepare(int color_type) {
  if (recombine_is_intercepting() && !recombine_prepare_paint(color_type)) return false;
  if (!note_paper_or_mark()) return false;
  if (!start_painting()) return false;
  const colorant_set* colorants = current_gstate->colorants;
  const bool follows = colorants && (colorants->separations || colorants->adds_channels);
  if (follows && !colorants_follow_paint(color_type)) return false;
  // A colour space may have added a colorant since the screen was made.
  if (!halftone_follow_gstate(current_gstate)) return false;
  if (follows && !marks_in_all_follow_plates()) return false;
  dl_nothing_to_paint = false;
  if (!clip_elements_prepare()) return false;
  if (dl_nothing_to_paint) return true;
  // Converting a colour may run PostScript, and that may begin another page.
  const dl_pattern* pattern;
  return pattern_for_color(color_type, pattern) && clip_state_prepare(pattern);
}

bool names_inks(SpaceKind kind) {
  return kind == SpaceKind::separation || kind == SpaceKind::device_n;
}

}  // namespace

bool page_note_paper() {
  DisplayListUse page_stays;  // whatever the functions do
  bool negative = false;
  if (!transfer_is_inverted(*current_gstate, negative)) return false;
  color_setup_changed |= negative != page_frame.negative;
  page_frame.negative = negative;
  page_frame.painted = page_frame.unmarked = page_frame.covered;
  page_frame.marks_on_ink = page_frame.spots_on_ink = false;
  return true;
}

bool page_paper_is_full() {
  return (page_frame.negative && !system_params.ForcePositive) != vm->user.NegativeJob;
}

void page_settle_ground() {
  if (!page_frame.spots_on_ink || !page_paper_is_full() || page_frame.imposition ||
      dl_page.has_joined_plates || !dl_page.bands) {
    return;
  }
  dl_object& ground = *dl_page.bands[0].head->object;
  if (ground.color->kind != ColorKind::black) return;
  dl_color_cursor full_ink;
  dl_color_get_white(full_ink);
  dl_color_cursor_set(ground.color, full_ink);
}

// The mark itself may tell that the page is another ink's, whose screen it then needs.
bool page_prepare_paint(int color_type) {
  sepdetect_ink_changed = false;
  if (!prepare(color_type) || (sepdetect_ink_changed && !prepare(color_type))) return false;
  if (!page_frame.painted || !names_inks(current_gstate->colour.heads[color_type]->kind))
    return true;
  page_frame.painted = false;
  DisplayListUse page_stays;
  return page_is_negative(*current_gstate, page_frame.spots_on_ink);
}

}  // namespace rip
