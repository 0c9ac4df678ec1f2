// A graphics state that a procedure can neither leave nor spoil.
#include "core/graphics/protected_call.h"

#include <utility>

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/paths/charpath.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// A page that comes back begins with a procedure of the job's, which gets the inner state. If that
// installs yet another device, its page is given up.
bool leave_device(uint32_t id, uint32_t inner_id) {
  const bool done = gstate_restore_to_id(inner_id);
  const gstate_record* outside = gstate_find_pushed(id);
  if (!outside) return false;
  const device_transition transition = deactivate_page_device(*outside);
  return gstate_restore_to_id(id, &transition) && done;
}

}  // namespace

// As for a glyph procedure: grestore never gets past the second push.
ProtectedState::ProtectedState(int operands, int results)
    : collecting_(std::exchange(charpath_collecting, nullptr)),
      guard_(operands),
      results_(results),
      device_(page_frame.serial),
      nothing_to_paint_(dl_nothing_to_paint) {
  if (!gstate_push(PushKind::character)) return;
  id_ = current_gstate->id;
  ready_ = gstate_push(PushKind::gsave);
  inner_id_ = current_gstate->id;
}

void ProtectedState::paint_nothing() {
  current_gstate->device_kind = DeviceKind::null_device;
  select_device_operations(current_gstate->device_kind);
}

bool ProtectedState::go_back() {
  return ready_ && page_frame.serial != device_ ? leave_device(id_, inner_id_)
                                                : gstate_restore_to_id(id_);
}

bool ProtectedState::leave(bool done) {
  charpath_collecting = collecting_;
  PsError error = pending_error;
  if (id_ != 0 && !go_back()) {
    // A page that the procedure has begun elsewhere, and that can't be ended, is given up.
    error = pending_error;
    if (gstate_find_pushed(id_)) {
      current_gstate->device_kind = DeviceKind::null_device;
      (void)go_back();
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
