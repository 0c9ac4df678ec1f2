// Preparing the page device to paint.
#include "core/dl/prepare_paint.h"

#include "core/colour/color_chain.h"
#include "core/dl/clip_states.h"
#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"

namespace rip {

bool page_prepare_paint(int color_type) {
  dl_nothing_to_paint = false;
  if (!clip_state_prepare()) return false;
  return dl_nothing_to_paint || color_chain_invoke_single(*current_gstate, color_type);
}

}  // namespace rip
