// Black generation, undercolour removal and transfer functions of the graphics state.
#include <algorithm>

#include "core/colour/color_chain.h"
#include "core/colour/color_refusal.h"
#include "core/colour/color_settings.h"
#include "core/colour/tone_function.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/elements.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Functions that are set again, or built again, leave the colour chains as they are.
bool same_function(const ps_object& a, const ps_object& b) {
  // Only procedures can count as the same, by the fingerprint of their contents; a function in any
  // other form is taken as new each time.
  return a.is_array() && b.is_array() && contents_fingerprint(a) == contents_fingerprint(b);
}

bool set_black_function(ps_object color_settings::*function) {
  if (!color_may_be_set(*current_gstate)) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& object = operand(0);
  if (!tone_function_check(object)) return false;
  bool same = same_function(object, current_gstate->colour.settings->*function);
  // The operand has been checked by now and is popped below even when the parameter has it
  // ignored, so the operand stack ends up the same either way.
  if (!same && !vm->user.IgnoreSetBlackGeneration) {
    color_settings* settings = color_settings_for_change(*current_gstate);
    if (!settings) return false;
    settings->*function = object;
  }
  pop_operands(1);
  return true;
}

// The name `negative` stands for what it means now, not when the function is used.
bool settle_negative(const ps_object& procedure) {
  if (!procedure.is_array()) return true;
  // Only the topmost dictionary is asked. Unless it holds a boolean under that name, the procedure
  // stays as it is.
  const ps_object* value = dict_lookup(*stack_index(0, dictionary_stack), sys::negative);
  if (!value || !value->is(PsType::boolean)) return true;
  for (int i = 0; i < procedure.length; ++i) {
    if (!is_sys_name(procedure.array[i], sys::negative)) continue;
    ps_object settled = *value;
    return overwrite_elements(procedure, static_cast<size_t>(i), &settled, 1);
  }
  return true;
}

// One function for all inks, or four.
bool set_transfer(int count) {
  if (!color_may_be_set(*current_gstate)) return false;
  if (operand_count() < count) return raise_error(PsError::stackunderflow);
  for (int i = 0; i < count; ++i) {
    if (!tone_function_check(operand(i))) return false;
  }
  if (!vm->user.IgnoreSetTransfer) {
    bool same = true;
    // This has to come before the comparison: functions stored by this operator have been settled
    // too, so a procedure still holding the name would not match its settled copy.
    for (int i = 0; i < count; ++i) {
      if (!settle_negative(operand(i))) return false;
    }
    // Operand 0 is the top of the stack, so of four the deepest, operand 3, goes to transfer[0]
    // and the top one to transfer[3]. A single function goes to all of them.
    auto wanted = [&](int i) -> const ps_object& { return operand(count == 1 ? 0 : 3 - i); };
    for (int i = 0; i < color_settings::kTransfers; ++i) {
      same = same && same_function(wanted(i), current_gstate->colour.settings->transfer[i]);
    }
    // Settings are asked for only if at least one function differs, and then all four are stored.
    // Null means either nothing to do or a failure, which `same` tells apart.
    color_settings* settings = same ? nullptr : color_settings_for_change(*current_gstate);
    if (!same && !settings) return false;
    for (int i = 0; settings && i < color_settings::kTransfers; ++i) {
      settings->transfer[i] = wanted(i);
    }
  }
  pop_operands(count);
  return true;
}

}  // namespace

namespace op {

bool setblackgeneration() {
  return set_black_function(&color_settings::black_generation);
}
bool setundercolorremoval() {
  return set_black_function(&color_settings::undercolor_removal);
}
bool currentblackgeneration() {
  return push_operand(current_gstate->colour.settings->black_generation);
}
bool currentundercolorremoval() {
  return push_operand(current_gstate->colour.settings->undercolor_removal);
}

bool settransfer() {
  return set_transfer(1);
}
bool setcolortransfer() {
  return set_transfer(color_settings::kTransfers);
}
bool currenttransfer() {
  return push_operand(current_gstate->colour.settings->transfer[color_settings::kGray]);
}
bool currentcolortransfer() {
  int pushed = 0;
  for (const ps_object& function : current_gstate->colour.settings->transfer) {
    // When a push fails, those already made are taken back. The order is the one in which
    // setcolortransfer takes them, with transfer[3] on top.
    if (!push_operand(function)) return pop_operands(pushed), false;
    ++pushed;
  }
  return true;
}

}  // namespace op
}  // namespace rip
