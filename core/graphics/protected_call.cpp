// A graphics state that a procedure can neither leave nor spoil.
#include "core/graphics/protected_call.h"

#include <utility>

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/charpath.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {

// As for a glyph procedure: grestore never gets past the second push.
ProtectedState::ProtectedState(int operands, int results)
    : collecting_(std::exchange(charpath_collecting, nullptr)),
      guard_(operands),
      results_(results),
      nothing_to_paint_(dl_nothing_to_paint) {
  if (!gstate_push(PushKind::character)) return;
  id_ = current_gstate->id;
  ready_ = gstate_push(PushKind::gsave);
}

void ProtectedState::paint_nothing() {
  current_gstate->device_kind = DeviceKind::null_device;
  select_device_operations(current_gstate->device_kind);
}

bool ProtectedState::leave(bool done) {
  charpath_collecting = collecting_;
  PsError error = pending_error;
  if (id_ != 0 && !gstate_restore_to_id(id_)) {
    // A page that the procedure has begun elsewhere, and that can't be ended, is given up.
    error = pending_error;
    if (gstate_find_pushed(id_)) {
      current_gstate->device_kind = DeviceKind::null_device;
      (void)gstate_restore_to_id(id_);
    }
    pending_error = error;
    return guard_.leave(false);
  }
  pending_error = error;
  dl_nothing_to_paint = nothing_to_paint_;
  return guard_.leave(done, results_);
}

bool call_protected(const ps_object& procedure, int operands, int results) {
  ProtectedState state(operands, results);
  return state.leave(state.ready() && execute_object(procedure, true));
}

bool run_hooks_protected(EventKind kind) {
  if (!event_hook_flag(kind)) return true;
  ProtectedState state(0, 0);
  return state.leave(state.ready() && run_event_hooks(current_gstate->page_device, kind));
}

}  // namespace rip
