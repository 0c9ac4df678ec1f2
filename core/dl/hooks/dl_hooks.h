// A job's procedures that watch what is painted, and keep, drop or replace it: what painting code
// calls, once dl_hooks_active has said yes.
//
// Every procedure runs in a graphics state of its own and cannot end the page, so after each of
// these calls the state, its path and the prepared device are what they were before.
#pragma once

#include <functional>
#include <optional>

#include "core/graphics/gstate.h"
#include "core/interp/errors.h"

namespace rip {

struct shading_params;
struct shading_primitive;
struct stroke_params;
enum class ShadingForm : uint8_t;

enum class HookAnswer : uint8_t {
  error,
  add,
  discard,  // nothing is to be painted; a replacement has painted already
  recache,  // never reaches painting code
};

// No hook fires while one lives.
class HooksSuspended {
 public:
  explicit HooksSuspended(bool wanted = true) : wanted_(wanted) { count += wanted_; }
  ~HooksSuspended() { count -= wanted_; }
  HooksSuspended(const HooksSuspended&) = delete;
  HooksSuspended& operator=(const HooksSuspended&) = delete;

  static inline int count = 0;

 private:
  bool wanted_;
};

inline bool dl_hooks_active() {
  return current_gstate->hooks && HooksSuspended::count == 0 && !error_handler_is_running();
}

// The operator, by its system name, has ended the page or erased it. May be called without hooks.
[[nodiscard]] bool end_dl_hook_page(int operator_name);

HookAnswer run_dl_hooks_for_fill(const path_record& path, uint32_t rule, int color_type);
HookAnswer run_dl_hooks_for_stroke(const stroke_params& stroke, int color_type);
// Before the clip is made; `flags` are its ClipFlags. `tag` is what later objects will call it.
HookAnswer run_dl_hooks_for_clip(const path_record& path, uint8_t flags,
                                 std::optional<int32_t>& tag);
void dl_hook_clip_id_add(clip_record& record, int32_t tag);

struct hooked_user_path {
  ps_object object;
  bool cached;                  // it says ucache
  const path_record& shape;     // the same wherever it is put ...
  ps_point at;                  // ... and what moves it there
  const path_record& path;      // so moved
  const ps_matrix& ctm;         // with that move, which is by whole pixels
  uint32_t rule;                // of a fill
  const stroke_params* stroke;  // null for a fill
};
HookAnswer run_dl_hooks_for_user_path(const hooked_user_path& user_path);

// Calls `paint` for the cell of a pattern, whose graphics state is the current one. The matrix
// leads from pattern space to default user space.
struct hooked_pattern {
  ps_object dict;
  int32_t serial;
  ps_object matrix;
  const gstate_record& outside;  // that is painted with the pattern
};
[[nodiscard]] bool run_dl_hooks_for_pattern(const hooked_pattern& pattern,
                                            const std::function<bool()>& paint);
// Whether the hooks would be told of that cell, and so want it painted again.
bool dl_hooks_want_pattern(int32_t serial);

// A shading before it is built; the answer goes into its rendering_form. Its fills and its image
// are then offered as any others, and its linear triangles here, whose answer goes into `form`.
[[nodiscard]] bool run_dl_hooks_for_shading(const ps_object& dict, shading_params& params);
[[nodiscard]] bool run_dl_hooks_for_gouraud(const shading_primitive& triangle,
                                            const shading_params& params, ShadingForm& form);

}  // namespace rip
