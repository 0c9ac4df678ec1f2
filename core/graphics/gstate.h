// The graphics state and its stack. The current state is the top record; a push puts a copy on top
// and leaves the old record below it as the saved state.
#pragma once

#include <type_traits>

#include "core/colour/gstate_color.h"
#include "core/dl/hooks/gstate_hooks.h"
#include "core/geometry/matrix.h"
#include "core/graphics/clip.h"
#include "core/graphics/gstate_text.h"
#include "core/graphics/paths/path.h"
#include "core/interp/object.h"
#include "core/pagedev/device_transition.h"

namespace rip {

struct colorant_set;
struct gstate_tags;

// Who pushed: written into the record that the push leaves below. grestore reads it.
enum class PushKind : uint8_t {
  object = 0,   // a graphics-state object; never on the stack
  current = 1,  // the top record itself
  gsave = 2,
  save = 3,  // 3, 8 and 9 are never popped by a job, only restored from ...
  form = 4,  // ... and 4 to 7 are each followed by a gsave that isn't either
  pattern = 5,
  recombination = 6,
  character = 7,
  setpagedevice = 8,
  copypage = 9,
};

// The columns of the table of painting operations.
enum class DeviceKind : uint8_t {
  null_device = 0,
  page = 1,
  character_cache = 2,
  pattern_cell = 3,
  pattern_variant = 4,  // an uncoloured pattern's cell
  page_selection = 5,   // a page that may lie outside the selected range
};

constexpr int kMaxDash = 16;

// What stroke reads.
struct line_params {
  float width = 1;
  float flatness = 0.2f;  // the finest: circles stay round on coarse pages as well
  float miter_limit = 10;
  uint8_t cap = 0;
  uint8_t join = 0;
  uint8_t dash_count = 0;  // 0: solid
  float dash_offset = 0;
  double dash[kMaxDash] = {};
  ps_object dash_array = ps_null();  // what setdash was given; null when the system set the dash
};

// The device that the state paints on, as its installation left it.
struct device_state {
  uint32_t serial = 0;  // of the installation; states of different ones have different pages
  int32_t width = 0;    // pixels
  int32_t height = 0;
  float rotation = 0;        // degrees, for screens
  bool flag = false;         // the page device's own
  ps_matrix default_matrix;  // what initmatrix installs
  ps_matrix matrix;          // default user space of the device
  ps_matrix inverse_matrix;
  ps_matrix page_base;  // of the imposed page that the state's CTM, path and clip are made for
};

// What a copy leaves alone.
struct gstate_identity {
  uint32_t id = 0;  // by which restore finds what its save pushed
  PushKind kind = PushKind::object;
  bool filled = false;  // of an object: a state has been stored in it
  int32_t save_level = 0;
  gstate_record* next = nullptr;  // the next older record, or the next object
};

struct gstate_record : gstate_identity {
  DeviceKind device_kind = DeviceKind::null_device;

  ps_matrix ctm;
  path_record path;  // the current path
  clip_state clip;
  line_params line;
  bool stroke_adjust = false;
  bool trap_intent = true;  // false: what is painted takes no part in trapping
  float smoothness = 0;

  device_state device;
  ps_object device_object = ps_null();  // stored by `pagedevice`
  ps_object page_device = ps_null();    // the page device dictionary
  int32_t halftone_phase[2] = {0, 0};
  colorant_set* colorants = nullptr;  // of the page; counted

  gstate_colour colour;
  gstate_text text;
  hook_tables* hooks = nullptr;  // counted, as are the tags; null without any
  gstate_tags* tags = nullptr;
};
// Graphics-state objects lie in PostScript VM.
static_assert(std::is_trivially_destructible_v<gstate_record>);

// True while a character or a pattern cell is built rather than a page.
inline bool paints_into_cell(const gstate_record& gstate) {
  return gstate.device_kind == DeviceKind::character_cache ||
         gstate.device_kind == DeviceKind::pattern_cell ||
         gstate.device_kind == DeviceKind::pattern_variant;
}

extern gstate_record* current_gstate;
extern gstate_record* saved_gstate;  // the record below it; null only before the first push

uint32_t gstate_next_id();

// Makes the initial graphics state.
[[nodiscard]] bool gstate_stack_init();

// limitcheck beyond MaxGsaves, VMerror without memory; then nothing has changed.
[[nodiscard]] bool gstate_push(PushKind kind);
// Drops the saved state without restoring it.
void gstate_discard_saved();

// What becomes of the target once it is current, and of the records above it on the stack.
enum class RestoreHow {
  pop,     // it becomes the top record itself; they go
  copy,    // it stays where it is, and so do they
  unwind,  // it stays; they go
};
// Makes a state current and sees to the page device: ends the page in progress when the state
// paints on another device, and begins that one's. With `transition` the caller has done the first
// and will do the second. After a failure either nothing has changed, or the state is current and
// paints on the null device because its own could not be brought back.
[[nodiscard]] bool gstate_restore(gstate_record& target, RestoreHow how,
                                  const device_transition* transition = nullptr);
// Undoes a push and all that were made after it. `id` is the current state's right after the push;
// the state that the push left below becomes current. invalidrestore when a form, pattern or
// character in progress lies between, undefinedresult when there is no such state.
[[nodiscard]] bool gstate_restore_to_id(uint32_t id, const device_transition* transition = nullptr);
// The state that would become current; null after one of these errors.
[[nodiscard]] gstate_record* gstate_find_pushed(uint32_t id);

// Shares what is counted and copies the rest. `to` holds nothing that would have to be freed, and
// on failure (VMerror) holds nothing again.
[[nodiscard]] bool gstate_copy(gstate_record& to, const gstate_record& from);
// Lets go of what the record holds; the record stays.
void gstate_free(gstate_record& gstate);

// True when every composite object that the state refers to lies in global VM.
bool gstate_refs_global(const gstate_record& gstate);
// Every object that a job has put into the state.
void gstate_each_object(const gstate_record& gstate, const ObjectVisitor& each);

// Every graphics state there is: the stack, graphics-state objects, those of PDF contexts. Stops
// with false when `each` answers it.
using GstateVisitor = bool (*)(gstate_record& gstate, void* argument);
bool gstate_walk(GstateVisitor each, void* argument, bool current_too);

template <typename Function>
bool gstates_forall(Function&& function, bool current_too = true) {
  return gstate_walk(
      [](gstate_record& gstate, void* argument) -> bool {
        return (*static_cast<std::remove_reference_t<Function>*>(argument))(gstate);
      },
      &function, current_too);
}

// After a page base has changed: carries the CTM, path and clip of every other state of the device
// over to the new one. False when a matrix is singular.
[[nodiscard]] bool gstates_retransform(const ps_matrix& new_base, uint32_t device_serial);
// When a page's display list is discarded: for all of them, and for one.
void gstates_reset_dl_references();
void gstate_forget_dl_references(gstate_record& gstate);
// When the character cache has dropped its entries.
void gstates_reset_font_cache_refs();

}  // namespace rip
