// Converting joined objects: in a graphics state of their own, under the screens that they have.
#include "core/separation/recombination/joined_page.h"

#include <algorithm>
#include <set>
#include <utility>

#include "core/colour/color_chain.h"
#include "core/colour/color_settings.h"
#include "core/colour/color_setup.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/objects.h"
#include "core/graphics/gstate.h"
#include "core/graphics/protected_call.h"
#include "core/halftone/halftone_install.h"
#include "core/halftone/halftone_table.h"
#include "core/interp/dict.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/system_params.h"
#include "core/pagedev/output/progress_dial.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/joined_samples.h"
#include "core/separation/recombination/object_matching.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/separation_detection.h"

namespace rip {

namespace {

// The job's transfer functions have had their say on the plates.
bool use_plain_transfer() {
  color_settings* settings = color_settings_for_change(*current_gstate);
  if (settings) std::ranges::fill(settings->transfer, tone_setting{});
  return settings != nullptr;
}

bool use_intercepts_of_device() {
  const ps_object* intercepts = dict_lookup(current_gstate->page_device, sys::Preseparation);
  if (!intercepts || !intercepts->is(PsType::dict) || intercepts->dict->used == 0) return true;
  return push_operand(*intercepts) && op::setinterceptcolorspace();
}

bool use_screen(int32_t screen) {
  halftone_state state = halftone_of(*current_gstate);
  state.screen = screen;
  state.default_transfer = ps_null();
  state.transfers.clear();
  return halftone_state_change(*current_gstate, std::move(state));
}

class PageConversion {
 public:
  PageConversion(std::span<joined_object> objects, std::span<const std::string> names,
                 bool composite)
      : objects_(objects),
        inks_(page_colorants(*current_gstate), names, recombine_plate_inks(), composite) {}

  bool run();

 private:
  bool set_up();
  bool convert_color(dl_object& object);
  bool convert_under(int32_t screen);
  bool add_to_page(joined_object& joined);
  bool step();

  std::span<joined_object> objects_;
  JoinedInks inks_;
  ProgressDial dial_;
  int64_t done_ = 0;
};

bool PageConversion::set_up() {
  color_setup_changed = true;
  if (!op::initgraphics() || !halftone_follow_gstate(current_gstate) || !use_plain_transfer() ||
      !use_intercepts_of_device()) {
    return false;
  }
  std::ranges::fill(current_gstate->colour.overprint, false);
  return std::ranges::all_of(
      std::array{kFillColor, kImageColor, kShadingColor}, [&](int color_type) {
        return set_plates_color_space(*current_gstate, color_type, inks_.plate_count());
      });
}

bool PageConversion::step() {
  constexpr int64_t kObjectsAStep = 1024;
  if (++done_ % kObjectsAStep == 0) dial_.show(done_);
  return !poll_due() || poll();
}

bool PageConversion::convert_color(dl_object& object) {
  float tints[kMostPlates];
  const PlateSet plates = plates_of_color(*object.color);
  tints_of_color(*object.color, {tints, size_t(inks_.plate_count())});
  if (inks_.is_dropped_when_blank(plates) &&
      std::count(tints, tints + inks_.plate_count(), 0.0f) == inks_.plate_count()) {
    dl_color_set_none(object.color);
    return true;
  }
  // What overprints has been settled by the plates, also for black.
  const bool overprints = std::exchange(system_params.Overprint, false);
  const bool converted = set_color_values(*current_gstate, kFillColor, tints) &&
                         color_chain_invoke_single(*current_gstate, kFillColor);
  system_params.Overprint = overprints;
  if (!converted) return false;
  const bool managed = current_gstate->colour.heads[kFillColor]->chain->managed;
  if (!inks_.mark_overprint(current_dl_color, plates, managed, object.flags) ||
      !dl_color_drop_overprinted(current_dl_color)) {
    return false;
  }
  dl_object_set_color(object, current_dl_color);
  return true;
}

// Each screen needs colour chains of its own, so its objects are converted together.
bool PageConversion::convert_under(int32_t screen) {
  if (!use_screen(screen)) return false;
  for (joined_object& joined : objects_) {
    dl_object& object = *joined.object;
    if (object.state->screen != screen || object.kind == DlKind::group ||
        !dl_object_is_captured(object))
      continue;
    const bool done = object.kind == DlKind::image
                          ? image_recombine_object(static_cast<dl_image&>(object), inks_)
                          : convert_color(object);
    if (!done || !step()) return false;
  }
  return true;
}

bool PageConversion::add_to_page(joined_object& joined) {
  dl_object* object = joined.object;
  if (!dl_object_is_captured(*object)) {
    return dl_page_add_object(object, joined.bounds) != AddResult::no_memory && step();
  }
  const bool done =
      use_screen(object->state->screen) && shading_replay(static_cast<dl_group&>(*object), inks_);
  dl_object_free(object);
  done_ += 2;
  return done;
}

bool PageConversion::run() {
  const int64_t total = 2 * std::ssize(objects_);
  dial_.open("Recombining Separations", total);
  std::set<int32_t> screens;
  for (const joined_object& joined : objects_) screens.insert(joined.object->state->screen);
  if (!set_up() ||
      !std::ranges::all_of(screens, [this](int32_t screen) { return convert_under(screen); }) ||
      !std::ranges::all_of(objects_,
                           [this](joined_object& joined) { return add_to_page(joined); })) {
    return false;
  }
  dial_.show(total);
  return true;
}

}  // namespace

bool recombine_convert_page(std::span<joined_object> objects, std::span<const std::string> names,
                            bool composite) {
  DetectionSuspended no_marks;
  HooksSuspended seen_on_the_plates;
  ProtectedState state(0, 0);
  return state.leave(state.ready() && PageConversion(objects, names, composite).run());
}

}  // namespace rip
