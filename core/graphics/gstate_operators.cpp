// gsave and its kin, and the operators that set and read the parameters of painting.
#include <algorithm>
#include <cmath>
#include <limits>

#include "core/graphics/ctm.h"
#include "core/graphics/gstate_parameters.h"
#include "core/graphics/paths/path_shape.h"
#include "core/halftone/halftone_install.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {

namespace {

// Sets and reads the painting parameters of the current graphics state, and saves and restores
// whole states. Each setter with a _core form works on the stack it is given, and the operator of
// the same name passes it the operand stack. The setters check their operands in place, store the
// value and then pop, so a rejected operand stays on the stack and the old value stays in force.
// gsave pushes a state, while grestore and grestoreall choose between copying, popping and
// unwinding by the kind of the saved states they meet.
bool needs(int count, const ps_stack& stack) {
  return stack.count() >= count || raise_error(PsError::stackunderflow);
}

// Leaves the operand where it is; the caller pops it once the value has passed its own checks.
bool read_number(const ps_stack& stack, double& value) {
  return needs(1, stack) && number_object_to_double(value, *stack_index(0, stack));
}

// Infinity becomes the largest number, which geometry can still compute with.
float single(double value) {
  constexpr double kLargest = std::numeric_limits<float>::max();
  return static_cast<float>(std::clamp(value, -kLargest, kLargest));
}

// A style from 0 to 3.
bool read_style(ps_stack& stack, uint8_t& style) {
  if (!needs(1, stack)) return false;
  const ps_object& object = *stack_index(0, stack);
  if (!object.is(PsType::integer)) return raise_error(PsError::typecheck);
  if (object.integer < 0 || object.integer > 3) return raise_error(PsError::rangecheck);
  // Written after both checks, so a bad operand leaves the old style.
  style = static_cast<uint8_t>(object.integer);
  pop_object(stack);
  return true;
}

// States that grestore copies from but leaves on the stack, and at which grestoreall stops.
bool is_save_boundary(const gstate_record* record) {
  return record->kind == PushKind::save || record->kind == PushKind::setpagedevice ||
         record->kind == PushKind::copypage;
}
// What a form, pattern or character in progress was pushed with.
bool is_protected(const gstate_record* record) {
  // Relies on the order of PushKind: whatever is declared between form and character counts as
  // protected.
  return record->kind >= PushKind::form && record->kind <= PushKind::character;
}

}  // namespace

// ---------------------------------------------------------------- parameters

bool setlinewidth_core(ps_stack& stack) {
  double width;
  if (!read_number(stack, width)) return false;
  // A negative width counts as its size: -2 is stored as 2.
  current_gstate->line.width = single(std::fabs(width));
  pop_object(stack);
  return true;
}

bool setlinecap_core(ps_stack& stack) {
  return read_style(stack, current_gstate->line.cap);
}

bool setlinejoin_core(ps_stack& stack) {
  return read_style(stack, current_gstate->line.join);
}

bool setmiterlimit_core(ps_stack& stack) {
  double limit;
  if (!read_number(stack, limit)) return false;
  // Written as a negation so that a NaN is refused too.
  if (!(limit >= 1)) return raise_error(PsError::rangecheck);
  current_gstate->line.miter_limit = single(limit);
  pop_object(stack);
  return true;
}

// With keep_array the job's own array stays in the state and currentdash hands it back; without it
// currentdash builds a new array from the stored lengths.
bool setdash_core(ps_stack& stack, bool keep_array) {
  if (!needs(2, stack)) return false;
  const ps_object& offset = *stack_index(0, stack);
  if (!offset.is(PsType::integer) && !offset.is(PsType::real)) {
    return raise_error(PsError::typecheck);
  }
  const ps_object& array = *stack_index(1, stack);
  if (!array.is_array()) return raise_error(PsError::typecheck);
  // Has to come before the loop, which fills an array of kMaxDash entries.
  if (array.length > kMaxDash) return raise_error(PsError::limitcheck);
  double dash[kMaxDash] = {};
  double sum = 0;
  for (int i = 0; i < array.length; ++i) {
    const ps_object& element = array.array[i];
    if (!element.is_number() || element.executable()) return raise_error(PsError::typecheck);
    dash[i] = number_value(element);
    if (dash[i] < 0) return raise_error(PsError::rangecheck);
    sum += dash[i];
  }
  // A pattern without any length would never advance along a path. [0 0] is refused, [0 3] passes,
  // and an empty array means a solid line.
  if (array.length > 0 && sum == 0) return raise_error(PsError::rangecheck);
  line_params& line = current_gstate->line;
  // Nothing in the state changes before this point, so an error above leaves the old pattern
  // whole. Entries past dash_count are set to 0.
  std::copy(dash, dash + kMaxDash, line.dash);
  line.dash_count = static_cast<uint8_t>(array.length);
  line.dash_offset = static_cast<float>(number_value(offset));
  // The array is still a reference into the stack, so it is copied before the pop.
  line.dash_array = keep_array ? array : ps_null();
  pop_objects(2, stack);
  return true;
}

bool setflat_core(ps_stack& stack) {
  double flat;
  if (!read_number(stack, flat)) return false;
  // Out of range values are moved to the nearest limit without an error: 0 becomes 0.2, -5 becomes
  // 5 and 250 becomes 100.
  current_gstate->line.flatness = static_cast<float>(std::clamp(std::fabs(flat), 0.2, 100.0));
  pop_object(stack);
  return true;
}

bool setsmoothness_core(ps_stack& stack) {
  double smoothness;
  if (!read_number(stack, smoothness)) return false;
  current_gstate->smoothness = static_cast<float>(std::clamp(smoothness, 0.0, 1.0));
  pop_object(stack);
  return true;
}

bool sethalftonephase_core(ps_stack& stack) {
  if (!needs(2, stack)) return false;
  const ps_object& x = *stack_index(1, stack);
  const ps_object& y = *stack_index(0, stack);
  if (!x.is(PsType::integer) || !y.is(PsType::integer)) return raise_error(PsError::typecheck);
  int32_t(&phase)[2] = current_gstate->halftone_phase;
  // Compared before the phase is overwritten; an unchanged phase spares reinstalling the halftone.
  bool same = phase[0] == x.integer && phase[1] == y.integer;
  phase[0] = x.integer;
  phase[1] = y.integer;
  pop_objects(2, stack);
  return same || reinstall_current_halftone(current_gstate);
}

float smoothness_effective(const gstate_record& gstate) {
  // If MaxSmoothness lies below MinSmoothness the minimum wins, which also keeps the range valid
  // for clamp. The stored value stays as it was set, so a later change of the user parameters
  // takes effect on it.
  float low = vm->user.MinSmoothness;
  return std::clamp(gstate.smoothness, low, std::max(low, vm->user.MaxSmoothness));
}

bool dash_array_object(const line_params& line, ps_object& array) {
  if (!make_array(line.dash_count, array)) return false;
  for (int i = 0; i < line.dash_count; ++i) {
    // ps_real brings flags of its own, so those that make_array gave the element are put back.
    uint8_t flags = array.array[i].flags;
    array.array[i] = ps_real(line.dash[i]);
    array.array[i].flags = flags;
  }
  array.set_access(kReadOnly);
  return true;
}

namespace op {

bool setlinewidth() {
  return setlinewidth_core(operand_stack);
}
bool setlinecap() {
  return setlinecap_core(operand_stack);
}
bool setlinejoin() {
  return setlinejoin_core(operand_stack);
}
bool setmiterlimit() {
  return setmiterlimit_core(operand_stack);
}
bool setdash() {
  return setdash_core(operand_stack, true);
}
bool setflat() {
  return setflat_core(operand_stack);
}
bool setsmoothness() {
  return setsmoothness_core(operand_stack);
}
bool sethalftonephase() {
  return sethalftonephase_core(operand_stack);
}
bool setstrokeadjust() {
  return pop_boolean(current_gstate->stroke_adjust);
}

bool currentlinewidth() {
  return push_real(current_gstate->line.width);
}
bool currentlinecap() {
  return push_integer(current_gstate->line.cap);
}
bool currentlinejoin() {
  return push_integer(current_gstate->line.join);
}
bool currentmiterlimit() {
  return push_real(current_gstate->line.miter_limit);
}
bool currentflat() {
  return push_real(current_gstate->line.flatness);
}
bool currentsmoothness() {
  return push_real(smoothness_effective(*current_gstate));
}
bool currentstrokeadjust() {
  return push_boolean(current_gstate->stroke_adjust);
}

bool currentdash() {
  const line_params& line = current_gstate->line;
  // The array kept by setdash if there is one, otherwise a new one made from the lengths.
  ps_object array = line.dash_array;
  if (!array.is(PsType::array) && !dash_array_object(line, array)) return false;
  if (!push_operand(array)) return false;
  if (push_real(line.dash_offset)) return true;
  // Takes the array back off, so a failed operator leaves the stack as it found it.
  pop_operands(1);
  return false;
}

bool currenthalftonephase() {
  if (!push_integer(current_gstate->halftone_phase[0])) return false;
  if (push_integer(current_gstate->halftone_phase[1])) return true;
  pop_operands(1);
  return false;
}

bool initgraphics() {
  if (!initmatrix_core()) return raise_error(PsError::undefinedresult);
  gstate_newpath();
  if (!init_clip()) return false;
  line_params& line = current_gstate->line;
  // Flatness belongs to line_params but survives the reset of width, cap, join, miter limit and
  // dash.
  float flatness = line.flatness;
  line = {};
  line.flatness = flatness;
  return gstate_colour_init_devicegray(*current_gstate);
}

// Replaces the current path with that of the newest saved state and leaves the other parameters
// alone.
bool gpath() {
  gstate_newpath();
  return path_copy(current_gstate->path, saved_gstate->path);
}

// ---------------------------------------------------------------- the stack

// The limit is for programs: the system's own states must fit in with any, also those of the next
// job.
bool gsave() {
  int left = system_params.MaxGsaves;
  if (left > 0) {
    // Counts every saved state, whatever pushed it, and stops once the limit is reached. With
    // MaxGsaves 3, two saved states leave 1 and the push goes ahead; three leave 0 and give
    // limitcheck. A limit of 0 or less turns the check off.
    for (const gstate_record* state = saved_gstate; state && left > 0; state = state->next) --left;
    if (left == 0) return raise_error(PsError::limitcheck);
  }
  return gstate_push(PushKind::gsave);
}

bool grestore() {
  gstate_record* saved = saved_gstate;
  ClipChange clip(current_gstate->hooks);
  // The state of a save stays on the stack for the restore that belongs to it, so it is copied and
  // not popped.
  if (is_save_boundary(saved)) return gstate_restore(*saved, RestoreHow::copy) && clip.offer();
  if (saved->kind != PushKind::gsave) return raise_error(PsError::unregistered);
  // The gsave that a form, pattern or character began with isn't the job's to pop.
  bool keep = saved->next && is_protected(saved->next);
  return gstate_restore(*saved, keep ? RestoreHow::copy : RestoreHow::pop) && clip.offer();
}

bool grestoreall() {
  gstate_record* target = saved_gstate;
  // Passes over plain gsaves down to a save boundary, or to the gsave directly above a protected
  // state. From the newest, gsave, gsave, form stops at the second gsave; gsave, gsave, save stops
  // at the save.
  while (target->kind == PushKind::gsave && !(target->next && is_protected(target->next))) {
    target = target->next;
    if (!target) return raise_error(PsError::undefinedresult);
  }
  // The loop also stops when the newest state is itself of another kind, such as a form's, and
  // there is nothing to restore to.
  if (target->kind != PushKind::gsave && !is_save_boundary(target)) {
    return raise_error(PsError::unregistered);
  }
  ClipChange clip(current_gstate->hooks);
  return gstate_restore(*target, RestoreHow::unwind) && clip.offer();
}

}  // namespace op

}  // namespace rip
