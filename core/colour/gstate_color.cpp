// The colour part of a graphics state.
#include "core/colour/gstate_color.h"

#include "core/colour/color_chain.h"
#include "core/graphics/gstate.h"

namespace rip {

void gstate_colour_copy(gstate_colour& to, const gstate_colour& from) {
  to = from;
  for (color_chain_head* head : to.heads) {
    if (head) ++head->references;
  }
}

void gstate_colour_release(gstate_colour& part, gstate_colour* /*keep*/) {
  for (color_chain_head*& head : part.heads) color_chain_head_release(head);
}

bool gstate_colour_refs_global(const gstate_colour& part) {
  for (const color_chain_head* head : part.heads) {
    if (!head) continue;
    if (head->space.is_composite() && !head->space.global()) return false;
    if (head->pattern.is_composite() && !head->pattern.global()) return false;
  }
  return true;
}

bool gstate_colour_is_pattern(const gstate_colour& part, int color_type) {
  const color_chain_head* head = part.heads[color_type];
  return head && head->kind == SpaceKind::pattern;
}

bool gstate_colour_init_devicegray(gstate_record& gstate) {
  return set_device_color_space(gstate, kStrokeColor, SpaceKind::device_gray) &&
         set_device_color_space(gstate, kFillColor, SpaceKind::device_gray);
}

}  // namespace rip
