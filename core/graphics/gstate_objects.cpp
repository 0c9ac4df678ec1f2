// Graphics-state objects: their lists, and the operators gstate, currentgstate and setgstate.
#include "core/graphics/gstate_objects.h"

#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/held_objects.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"
#include "memory/mm.h"

namespace rip {

// Keeps copies of graphics states as PostScript objects, linked on one list for local VM and one
// for global VM. Making an object copies the current state into a new record and links it in;
// storing into one replaces its contents in place, after saving the old contents if a save has
// happened since they were written. A hook run by restore unlinks the records that are newer than
// the save. gstate_objects_init has to run first, since it empties the lists and registers that
// hook.
gstate_record* gstate_objects_local = nullptr;
gstate_record* gstate_objects_global = nullptr;

namespace {

// Global VM outlives every save but the outermost, so what is written to it later is not stamped
// with the level.
constexpr int kOutermostLevel = 2;
constexpr int kGlobalStamp = 62;

// At level 3 a global record gets 62 and a local one 3; at level 2 both get 2.
int stamp(bool global) {
  return global && vm->save_level > kOutermostLevel ? kGlobalStamp : vm->save_level;
}

// Records whose memory a restore is about to free let go of what they hold elsewhere.
void discard_newer(gstate_record*& list, int level) {
  // The link is the pointer that leads to the record, so removing the head needs no case of its
  // own.
  gstate_record** link = &list;
  while (gstate_record* record = *link) {
    if (mm_vm_is_newer(level / 2, record)) {
      *link = record->next;
      gstate_free(*record);
    } else {
      link = &record->next;
    }
  }
}

bool discard_above_level(int level) {
  discard_newer(gstate_objects_local, level);
  discard_newer(gstate_objects_global, level);
  return true;
}

}  // namespace

void gstate_objects_init() {
  gstate_objects_local = gstate_objects_global = nullptr;
  register_restore_hook(discard_above_level);
}

bool gstate_object_make(ps_object& object) {
  if (vm->global && !gstate_refs_global(*current_gstate)) {
    return raise_error(PsError::invalidaccess);
  }
  gstate_record* record = vm_new<gstate_record>(vm->global ? mm_vm_global : mm_vm_local);
  if (!record) return raise_error(PsError::VMerror);
  // Linked in further down, so a copy that fails leaves no half-filled record on the list.
  if (!gstate_copy(*record, *current_gstate)) return false;
  record->id = gstate_next_id();
  record->save_level = stamp(vm->global);
  record->filled = true;
  gstate_record*& list = vm->global ? gstate_objects_global : gstate_objects_local;
  record->next = list;
  list = record;
  object = ps_simple(ps_tag(PsType::gstate, kUnlimited));
  object.flags = vm->global ? ps_object::kGlobal : 0;
  object.gstate = record;
  return true;
}

bool gstate_object_store(const ps_object& object, const gstate_record& state) {
  if (object.global() && !gstate_refs_global(state)) return raise_error(PsError::invalidaccess);
  gstate_record& record = *object.gstate;
  // A local record stamped 2 and written at level 4 is saved once and stamped 4; the next write at
  // level 4 skips this.
  if (record.save_level < vm->save_level && record.filled &&
      !save_gstate_before_write(&record, object.global())) {
    return false;
  }
  // Built aside, so that a failed copy leaves the object with its old state.
  gstate_record copy;
  if (!gstate_copy(copy, state)) return false;
  gstate_free(record);
  // The record keeps its own identity, not that of the state copied into it.
  static_cast<gstate_identity&>(copy) = record;
  record = copy;
  record.filled = true;
  record.save_level = stamp(object.global());
  return true;
}

namespace op {

bool gstate() {
  ps_object object;
  return gstate_object_make(object) && push_operand(object);
}

bool currentgstate() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& object = operand(0);
  if (!object.is(PsType::gstate)) return raise_error(PsError::typecheck);
  if (!writable(object)) return raise_error(PsError::invalidaccess);
  return gstate_object_store(object, *current_gstate);
}

bool setgstate() {
  bool caching = current_gstate->device_kind == DeviceKind::character_cache &&
                 current_gstate->text.character_mode != 2;
  if (caching || current_gstate->device_kind == DeviceKind::pattern_variant) {
    return raise_error(PsError::undefined);
  }
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object object = operand(0);
  if (!object.is(PsType::gstate)) return raise_error(PsError::typecheck);
  if (!readable(object)) return raise_error(PsError::invalidaccess);
  // Popped first: the page procedures that a change of device runs find their own operands.
  HeldObjects held;  // and may restore
  // Held before the pop, so a failure here leaves the operand in place.
  if (!held.hold(object)) return false;
  pop_operands(1);
  ClipChange clip(current_gstate->hooks);
  if (gstate_restore(*object.gstate, RestoreHow::copy)) return clip.offer();
  // A push that fails raises an error of its own; the one from the restore is the one to report.
  PsError error = pending_error;
  if (!push_operand(object)) pending_error = error;
  return false;
}

}  // namespace op

}  // namespace rip
