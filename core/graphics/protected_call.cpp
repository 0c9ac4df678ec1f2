// A graphics state that a procedure can neither leave nor spoil.
#include "core/graphics/protected_call.h"

#include <utility>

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
      fewest_operands_(operand_count() - operands + results),
      nothing_to_paint_(dl_nothing_to_paint) {
  if (!gstate_push(PushKind::character)) return;
  id_ = current_gstate->id;
  ready_ = gstate_push(PushKind::gsave);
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
    return false;
  }
  pending_error = error;
  dl_nothing_to_paint = nothing_to_paint_;
  // The operator's own operands may lie below, and it will pop them unseen.
  return done && (operand_count() >= fewest_operands_ || raise_error(PsError::stackunderflow));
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
