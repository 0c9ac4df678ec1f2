// An object as it is offered to the callbacks of its class, or of those that it can be turned into.
#pragma once

#include <span>

#include "core/dl/hooks/hook_targets.h"
#include "core/dl/vignettes/vignette_traits.h"

namespace rip {

struct image_args;

constexpr int kNoColor = -2;
constexpr uint32_t kStrokeRule = 2;  // beside the rules of fills and the flags of clips

struct hooked_vignette {
  vignette_traits traits;
  std::span<const path_record> areas;  // of its members; of strokes their outlines
  bool stroked;
};

struct dl_hook_object_record {
  ObjectClass object_class;
  ObjectClass offered = object_class;
  gstate_record* state = current_gstate;  // that it is painted in
  const ps_matrix* ctm = &state->ctm;
  const ps_matrix* default_matrix = &state->device.default_matrix;

  int color_type = kNoColor;
  bool has_color_values = true;  // else there is only a space
  std::span<const float>
      member_colors;  // in place of the current colour: those of corners or members

  const path_record* path = nullptr;
  uint32_t rule = 0;
  const stroke_params* stroke = nullptr;
  std::optional<int32_t> tag;  // by which the hooks know its path, or the character
  const hooked_user_path* user_path = nullptr;

  const character_event* character = nullptr;
  const std::function<bool()>* outline = nullptr;  // puts that of a character into the current path
  std::span<const ps_point> points;  // where a character stands; the corners of a triangle
  const image_args* image = nullptr;
  const ps_object* shading = nullptr;
  const shading_params* shading_settings = nullptr;
  const hooked_vignette* vignette = nullptr;

  ObjectClass converted_to = ObjectClass::none;  // of shadings and vignettes, piece by piece

  explicit dl_hook_object_record(ObjectClass kind, gstate_record* in = current_gstate)
      : object_class(kind), state(in) {}
};

// Whether an object of the class would be offered; the page has begun.
inline bool hooks_watch(ObjectClass kind, const gstate_record& state = *current_gstate) {
  return current_target->actual != Target::none && state.hooks->has_callback(kind);
}
inline bool option_is_on(HookOption option, const dl_hook_object_record& object) {
  return object.state->hooks->is_on(option, current_target->actual, object.offered);
}

// The class of a name in a list of callbacks, when the object can be offered as that and somebody
// would take it; else `none`.
ObjectClass conversion_named(const ps_object& name, const dl_hook_object_record& object);

// Nothing when the object cannot be one of that class.
std::optional<HookAnswer> offer_as(dl_hook_object_record& object, ObjectClass to);

// Around the object, in device space; nothing for characters.
std::optional<ps_box> hook_object_box(const dl_hook_object_record& object);
// Whether it is to be passed over because it lies outside the clip.
bool is_clipped_out(const dl_hook_object_record& object);

HookAnswer run_dl_hook_callback(dl_hook_object_record& object);
// What a procedure answers that can neither retry nor recache; more operands go above the report.
HookAnswer run_final_callback(const dl_hook_object_record& object, const ps_object& procedure,
                              std::span<const ps_object> more);

}  // namespace rip
