// save and restore.
#include "core/interp/save_restore.h"

#include <utility>

#include "core/devices/files/file_restore.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/gstate.h"
#include "core/graphics/protected_call.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/language_level.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/seams/pdf.h"
#include "memory/mm.h"

namespace rip {
namespace {

bool holds_newer(const ps_stack& stack, int from, int level) {
  for (const ps_object* object = stack.base + from; object < stack.next; ++object) {
    if (object_is_newer(*object, level)) return true;
  }
  return false;
}

bool check_stacks(int level) {
  if (holds_newer(operand_stack, 0, level) || holds_newer(execution_stack, 0, level) ||
      holds_newer(temporary_stack, 0, level) ||
      holds_newer(dictionary_stack, permanent_dictionaries(), level)) {
    return raise_error(PsError::invalidrestore);
  }
  return true;
}

// Names first defined since the save are defined nowhere again, unless in global VM, which stays.
// Those that have been defined in several places meanwhile are searched for.
void forget_cached_names(name_record* names, bool global_stays) {
  for (name_record* name = names; name; name = name->next_cached) {
    if (!name->cache_dict || (global_stays && name->cache_dict->header.global())) continue;
    name->cache_dict = nullptr;
    name->cache_value = nullptr;
  }
}

void forget_names_since(int level) {
  bool global_stays = level > kServerLevel;
  forget_cached_names(vm->cached_names, global_stays);
  for (int above = vm->save_level - 2; above > level; above -= 2) {
    forget_cached_names(save_records[above / 2].context.cached_names, global_stays);
  }
  if (!global_stays) purge_names(level);
}

// The language level stays as it is: the switch that follows brings back that of the save.
void take_back_context(const vm_context& saved) {
  vm_context now = *vm;
  *vm = saved;
  vm->saved = nullptr;
  vm->gstate_id = 0;
  vm->language_level = now.language_level;
  vm->color_extension = now.color_extension;
  vm->composite_fonts = now.composite_fonts;
  system_params.LanguageLevel = saved.language_level;
  system_params.ColorExtension = saved.color_extension;
  system_params.CompositeFonts = saved.composite_fonts;
  font_directory_follow_vm();
  stacks_limits_changed();
  stay_in_procedure = false;
}

// Ends the page in progress when the save was made on another device.
bool end_page(const save_record& record, device_transition& transition) {
  const gstate_record* target = gstate_find_pushed(static_cast<uint32_t>(record.context.gstate_id));
  if (!target) return false;
  transition = deactivate_page_device(*target);
  return end_page_on_deactivation(transition);
}

// The procedures behind filters have a graphics state of their own; without room for one they get
// nothing more. A page that has been ended can't be painted on.
bool close_files(int level, bool page_ended) {
  if (files_are_busy(level)) return raise_error(PsError::invalidrestore);
  ProtectedState state(0, 0);
  if (!state.ready()) return state.leave(true);
  if (page_ended) state.paint_nothing();
  return state.leave(close_files_for_restore(level));
}

// What may run procedures of the job's comes before anything is let go.
bool end_what_goes_on(int level, device_transition& transition) {
  const save_record& record = save_records[level / 2];
  // The restore behind a job must not depend on its procedures.
  const auto events = level > kServerLevel ? VignetteEvents::run : VignetteEvents::skip;
  const RestoreFloor floor(level + 2);
  bool ended = end_vignette_run(events) && check_stacks(level) && end_page(record, transition);
  const bool has_files = files_need_closing(level);
  if (ended && has_files) ended = close_files(level, transition.must_deactivate);
  if (ended && (has_files || transition.ends_something())) {
    ended = end_vignette_run(VignetteEvents::skip) && check_stacks(level);  // for what was left
  }
  return ended;
}

bool restore_vm(int level) {
  drop_files(level);
  if (!run_restore_hooks(level)) return false;
  pdf_restore_hook(level);
  forget_names_since(level);
  for (int from = vm->save_level - 2; from >= level; from -= 2) put_back_saved_slots(from, level);
  take_back_context(save_records[level / 2].context);
  mm_vm_restore(level / 2);
  return language_level_switch();
}

bool go_back(int level, const device_transition& transition) {
  const uint32_t gstate_id = static_cast<uint32_t>(save_records[level / 2].context.gstate_id);
  return restore_vm(level) && gstate_restore_to_id(gstate_id, &transition) &&
         begin_page_after_device_change(transition);
}

}  // namespace

bool object_is_newer(const ps_object& object, int level) {
  if (object.is(PsType::save)) return object.save->context.save_level > level;
  // Operators that a job has defined have their entries in VM.
  const bool may_lie_there = object.type() >= PsType::name || object.is(PsType::operator_);
  return may_lie_there && mm_vm_is_newer(level / 2, object.pointer);
}

bool restore_save(int level) {
  if (level < restore_floor) return raise_error(PsError::invalidrestore);
  device_transition transition;
  return end_what_goes_on(level, transition) && go_back(level, transition);
}

bool restore_without_job(int level) {
  if (vm->save_level <= level) return true;
  // Nothing is in progress any more that a graphics state could be kept for.
  for (gstate_record* state = saved_gstate; state; state = state->next) {
    const bool in_progress = state->kind >= PushKind::form && state->kind <= PushKind::character;
    if (in_progress) state->kind = PushKind::gsave;
  }
  current_gstate->device_kind = DeviceKind::null_device;
  device_transition transition;
  return end_vignette_run(VignetteEvents::skip) && check_stacks(level) &&
         end_page(save_records[level / 2], transition) && go_back(level, transition);
}

namespace op {

bool save() {
  int level = vm->save_level;
  if (level >= kHighestLevel) return raise_error(PsError::limitcheck);
  save_record& record = save_records[level / 2];
  ps_object object = ps_simple(ps_tag(PsType::save));
  object.save = &record;
  if (!push_operand(object)) return false;
  vm->save_level = level + 2;  // at which the new graphics state is made
  bool pushed = gstate_push(PushKind::save);
  vm->save_level = level;
  if (!pushed) {
    pop_operands(1);
    return false;
  }
  record.context = *vm;
  record.context.saved = nullptr;
  record.context.gstate_id = static_cast<int32_t>(current_gstate->id);
  vm->cached_names = nullptr;
  vm->save_level = level + 2;
  mm_vm_save((level + 2) / 2);
  return language_level_switch();
}

bool restore() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  ps_object object = operand(0);
  if (!object.is(PsType::save)) return raise_error(PsError::typecheck);
  if (object.save->context.save_level >= vm->save_level) {
    return raise_error(PsError::invalidrestore);
  }
  pop_operands(1);
  ClipChange clip(current_gstate->hooks);
  if (restore_save(object.save->context.save_level)) return clip.offer();
  return push_operand(object) && false;
}

}  // namespace op
}  // namespace rip
