// Procedures of a job that watch and replace painted objects: not built, so none is ever installed.
#pragma once

#include <cstdint>
#include <span>

namespace rip {

struct image_args;
struct path_record;
struct ps_object;
struct shading_params;
struct shading_primitive;
struct stroke_params;
enum class ShadingForm : uint8_t;

// The hooks' part of a graphics state.
struct gstate_hooks {
  uint8_t active = 0;  // 1: installed; 2: and unchanged since
  uint32_t serial = 0;
};

enum class HookAnswer {
  error = 301,
  not_taken = 1152,  // paint as usual
  taken = 1153,      // the hook dealt with the object
  replaced = 1156,
};

inline bool dl_hooks_active() {
  return false;
}
// After another graphics state has become current: its hooks may refuse the change of the clip.
[[nodiscard]] inline bool dl_hooks_follow_gstate(const gstate_hooks& /*before*/) {
  return true;
}

enum class HookedObject { fill = 0, stroke = 5, clip = 3 };
// Offers a path before it is painted or clipped with.
inline HookAnswer run_dl_hooks_for_object(HookedObject /*kind*/, const path_record& /*path*/,
                                          uint32_t /*fill_rule*/, int /*color_type*/) {
  return HookAnswer::not_taken;
}

// An image is announced, shown row by row (its mask's rows with the mask's record), and offered
// when it is complete.
[[nodiscard]] inline bool begin_dl_hooks_for_image(const image_args& /*args*/) {
  return true;
}
[[nodiscard]] inline bool run_dl_hooks_for_image_data(const image_args& /*args*/,
                                                      std::span<const uint8_t> /*row*/) {
  return true;
}
inline HookAnswer run_dl_hooks_for_image(const image_args& /*args*/) {
  return HookAnswer::not_taken;
}

// A user path as the job gave it, and its path where it will be painted. `stroke` is null for a
// fill.
inline HookAnswer run_dl_hooks_for_user_path(const ps_object& /*user_path*/,
                                             const path_record& /*path*/, uint32_t /*fill_rule*/,
                                             const stroke_params* /*stroke*/) {
  return HookAnswer::not_taken;
}

// The cell of a pattern is painted between these two, in its own graphics state. The matrix leads
// from pattern space to default user space.
[[nodiscard]] inline bool begin_dl_hooks_for_pattern(const ps_object& /*dict*/, int32_t /*serial*/,
                                                     const ps_object& /*matrix*/) {
  return true;
}
[[nodiscard]] inline bool end_dl_hooks_for_pattern(bool /*painted*/) {
  return true;
}
// Whether the hooks have seen that cell. If not it is painted again for them.
inline bool dl_hook_pattern_tag_find(int32_t /*serial*/) {
  return true;
}

// A shading before it is built; the answer goes into its rendering_form. Its fills and its image
// are then offered as any others, and its linear triangles here, whose answer goes into `form`.
[[nodiscard]] inline bool run_dl_hooks_for_shading(const ps_object& /*dict*/,
                                                   shading_params& /*params*/) {
  return true;
}
[[nodiscard]] inline bool run_dl_hooks_for_gouraud(const shading_primitive& /*triangle*/,
                                                   const shading_params& /*params*/,
                                                   ShadingForm& /*form*/) {
  return true;
}

}  // namespace rip
