// The colour part of a graphics state.
#include "core/colour/gstate_color.h"

#include <algorithm>

#include "core/colour/calibration.h"
#include "core/colour/color_chain.h"
#include "core/colour/color_settings.h"
#include "core/graphics/gstate.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"

namespace rip {
namespace {

uint32_t last_serial;

void settings_release(color_settings*& slot) {
  color_settings* settings = slot;
  slot = nullptr;
  if (!settings || --settings->references > 0) return;
  PoolDelete<color_settings>{mm_pool_color}(settings);
}

bool is_reachable_globally(const ps_object& object) {
  return !object.is_composite() || object.global();
}

}  // namespace

bool gstate_colour_init(gstate_record& gstate) {
  colorant_sets_init();
  color_chains_init();
  halftone_init();
  auto settings = pool_new<color_settings>(mm_pool_color);
  if (!settings) return false;
  settings->serial = ++last_serial;
  gstate.colour.settings = settings.release();
  return gstate_colour_init_devicegray(gstate);
}

color_settings* color_settings_for_change(gstate_record& gstate) {
  color_settings*& slot = gstate.colour.settings;
  if (slot->references > 1) {
    auto copy = pool_new<color_settings>(mm_pool_color, *slot);
    if (!copy) return nullptr;
    copy->references = 1;
    --slot->references;
    slot = copy.release();
  }
  slot->serial = ++last_serial;
  return slot;
}

void gstate_colour_copy(gstate_colour& to, const gstate_colour& from) {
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

bool gstate_colour_refs_global(const gstate_colour& part) {
  for (const color_chain_head* head : part.heads) {
    if (!head) continue;
    if (!is_reachable_globally(head->space) || !is_reachable_globally(head->pattern)) return false;
  }
  const color_settings& settings = *part.settings;
  auto global_tones = [](const tone_setting& tones) {
    return is_reachable_globally(tones.function);
  };
  return global_tones(settings.black_generation) && global_tones(settings.undercolor_removal) &&
         !halftone_state_refers_local(*settings.halftone) &&
         is_reachable_globally(settings.reproduction_criteria) &&
         is_reachable_globally(settings.rendering_dictionary) &&
         (!settings.calibration || is_reachable_globally(settings.calibration->operand)) &&
         std::ranges::all_of(settings.intercepts.spaces, is_reachable_globally) &&
         std::all_of(std::begin(settings.transfer), std::end(settings.transfer), global_tones);
}

bool gstate_colour_is_pattern(const gstate_colour& part, int color_type) {
  const color_chain_head* head = part.heads[color_type];
  return head && head->kind == SpaceKind::pattern;
}

void overprint_mode_changed(bool mode) {
  gstates_forall([mode](gstate_record& gstate) {
    if (gstate.save_level == vm->save_level) gstate.colour.overprint_mode = mode;
    return true;
  });
}

bool gstate_colour_init_devicegray(gstate_record& gstate) {
  return set_device_color_space(gstate, kStrokeColor, SpaceKind::device_gray) &&
         set_device_color_space(gstate, kFillColor, SpaceKind::device_gray);
}

}  // namespace rip
