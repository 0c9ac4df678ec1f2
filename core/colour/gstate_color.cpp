// The colour part of a graphics state.
#include "core/colour/gstate_color.h"

#include <algorithm>

#include "core/colour/color_chain.h"
#include "core/colour/color_settings.h"
#include "core/colour/pattern_space.h"
#include "core/colour/tones/calibration.h"
#include "core/graphics/gstate.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"

namespace rip {
namespace {

// Manages the colour part that graphics states share. Copying a part adds a reference to its chain
// heads and settings, releasing takes them away again, and the settings are freed with the last
// one. Code that wants to alter settings first calls color_settings_for_change, which splits off a
// copy if others hold them too. This counter gives settings a new serial at start-up and at each
// such call.
uint32_t last_serial;

void settings_release(color_settings*& slot) {
  color_settings* settings = slot;
  slot = nullptr;
  if (!settings || --settings->references > 0) return;
  // Must name the pool that the settings were allocated from.
  PoolDelete<color_settings>{mm_pool_color}(settings);
}

}  // namespace

bool gstate_colour_init(gstate_record& gstate) {
  colorant_sets_init();
  color_chains_init();
  pattern_space_init();
  halftone_init();
  auto settings = pool_new<color_settings>(mm_pool_color);
  if (!settings) return false;
  settings->serial = ++last_serial;
  gstate.colour.settings = settings.release();
  return gstate_colour_init_devicegray(gstate);
}

// Null when there is no memory, and the state then still holds the shared settings. With three
// references the copy starts at 1 and the old settings drop to 2.
color_settings* color_settings_for_change(gstate_record& gstate) {
  color_settings*& slot = gstate.colour.settings;
  if (slot->references > 1) {
    auto copy = pool_new<color_settings>(mm_pool_color, *slot);
    if (!copy) return nullptr;
    // The count was copied along with the rest and belongs to the other holders.
    copy->references = 1;
    --slot->references;
    slot = copy.release();
  }
  // The serial moves on even when nothing had to be copied, so call this for every change rather
  // than keep the pointer.
  slot->serial = ++last_serial;
  return slot;
}

void gstate_colour_copy(gstate_colour& to, const gstate_colour& from) {
  // Overwrites the pointers in `to` without releasing them, so `to` must not hold references of
  // its own.
  to = from;
  for (color_chain_head* head : to.heads) {
    if (head) ++head->references;
  }
  if (to.settings) ++to.settings->references;
}

void gstate_colour_release(gstate_colour& part) {
  for (color_chain_head*& head : part.heads) color_chain_head_release(head);
  settings_release(part.settings);
}

void gstate_colour_each_object(const gstate_colour& part, const ObjectVisitor& each) {
  for (const color_chain_head* head : part.heads) {
    if (!head) continue;
    each(head->space);
    each(head->pattern);
  }
  if (!part.settings) return;
  const color_settings& settings = *part.settings;
  each(settings.black_generation.function);
  each(settings.undercolor_removal.function);
  for (const tone_setting& transfer : settings.transfer) each(transfer.function);
  // Calibration may be missing; the halftone state below is dereferenced untested and must be
  // there.
  if (settings.calibration) each(settings.calibration->operand);
  each(settings.rendering_dictionary);
  each(settings.reproduction_criteria);
  for (const ps_object& space : settings.intercepts.spaces) each(space);
  halftone_state_each_object(*settings.halftone, each);
}

bool gstate_colour_is_pattern(const gstate_colour& part, int color_type) {
  const color_chain_head* head = part.heads[color_type];
  return head && head->kind == SpaceKind::pattern;
}

void overprint_mode_changed(bool mode) {
  gstates_forall([mode](gstate_record& gstate) {
    // States of other save levels keep their mode, and requested_overprint_mode is left alone in
    // all of them.
    if (gstate.save_level == vm->save_level) gstate.colour.overprint_mode = mode;
    return true;
  });
}

bool gstate_colour_init_devicegray(gstate_record& gstate) {
  return set_device_color_space(gstate, kStrokeColor, SpaceKind::device_gray) &&
         set_device_color_space(gstate, kFillColor, SpaceKind::device_gray);
}

}  // namespace rip
