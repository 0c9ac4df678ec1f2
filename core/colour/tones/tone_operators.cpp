// Black generation, undercolour removal and transfer functions of the graphics state.
#include <algorithm>

#include "core/colour/color_refusal.h"
#include "core/colour/color_settings.h"
#include "core/colour/color_space.h"
#include "core/colour/tones/tone_function.h"
#include "core/graphics/gstate.h"
#include "core/interp/dict.h"
#include "core/interp/elements.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Reads and replaces the tone functions in the colour settings of the current graphics state. A
// setter first makes sure that colour may be set, then checks the stack and the operands, and only
// then asks for settings it may change. Operands are popped last, so a failure leaves them where
// they were. Functions whose fingerprints match those in force are popped without touching the
// settings.
tone_setting setting_of(const ps_object& function) {
  return {function, function.is_array() ? contents_fingerprint(function) : 0};
}

// Procedures that are set again leave the colour chains as they are.
bool same(const tone_setting& a, const tone_setting& b) {
  // setting_of gives 0 to whatever isn't an array, so such a function counts as changed even when
  // it is set twice.
  return a.fingerprint != 0 && a.fingerprint == b.fingerprint;
}

// A function object that doesn't fit is refused here rather than by everything that is painted
// later.
bool check_operand(const ps_object& object, double lowest = 0) {
  return function_operand_check(object) && tone_function().set(object, lowest);
}

// Shows at once whether a procedure works, if that is wanted.
bool try_procedure(const ps_object& procedure) {
  constexpr int kSteps = 255;
  tone_function function;
  if (!system_params.ImmediateRepro || !procedure.is_array()) return true;
  if (!function.set(procedure)) return false;
  double result;
  // Runs the procedure at 0/255, 1/255 and so on up to 1. The results are dropped; only an error
  // matters.
  for (int i = 0; i <= kSteps; ++i) {
    if (!function.evaluate(double(i) / kSteps, result)) return false;
  }
  return true;
}

bool set_black_function(tone_setting color_settings::*place, double lowest) {
  if (!color_may_be_set(*current_gstate)) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!check_operand(operand(0), lowest)) return false;
  tone_setting wanted = setting_of(operand(0));
  if (!same(wanted, current_gstate->colour.settings->*place) &&
      !vm->user.IgnoreSetBlackGeneration) {
    if (!try_procedure(wanted.function)) return false;
    // Comes after the trial run, so a procedure that fails leaves the settings as they were.
    color_settings* settings = color_settings_for_change(*current_gstate);
    if (!settings) return false;
    settings->*place = wanted;
  }
  pop_operands(1);
  return true;
}

// The name `negative` stands for what it means now, not when the function is used.
bool settle_negative(const ps_object& procedure) {
  if (!procedure.is_array()) return true;
  const ps_object* value = dict_lookup(*stack_index(0, dictionary_stack), sys::negative);
  if (!value || !value->is(PsType::boolean)) return true;
  for (int i = 0; i < procedure.length; ++i) {
    if (!is_sys_name(procedure.array[i], sys::negative)) continue;
    ps_object settled = *value;
    // Only the first occurrence is replaced, since the loop returns with it.
    return overwrite_elements(procedure, static_cast<size_t>(i), &settled, 1);
  }
  return true;
}

constexpr int kTransfers = color_settings::kTransfers;

bool install_transfer(const ps_object (&functions)[kTransfers]) {
  tone_setting wanted[kTransfers];
  for (int i = 0; i < kTransfers; ++i) {
    if (!settle_negative(functions[i])) return false;
    // The fingerprint is taken after `negative` is settled. Otherwise the same procedure under
    // another value of `negative` would pass for unchanged.
    wanted[i] = setting_of(functions[i]);
  }
  // One function that differs is enough to replace all four together.
  if (std::equal(wanted, wanted + kTransfers, current_gstate->colour.settings->transfer, same)) {
    return true;
  }
  if (!std::ranges::all_of(functions, try_procedure)) return false;
  color_settings* settings = color_settings_for_change(*current_gstate);
  if (settings) std::copy_n(wanted, kTransfers, settings->transfer);
  return settings != nullptr;
}

// One function for all inks, or four.
bool set_transfer(int count) {
  if (!color_may_be_set(*current_gstate)) return false;
  if (operand_count() < count) return raise_error(PsError::stackunderflow);
  ps_object functions[kTransfers];
  for (int i = 0; i < kTransfers; ++i) {
    // The last operand is on top at index 0, so of four functions the first comes from operand(3)
    // and the last from operand(0). A single one is copied to all four places.
    functions[i] = operand(count == 1 ? 0 : kTransfers - 1 - i);
    if (!check_operand(functions[i])) return false;
  }
  // With IgnoreSetTransfer the operands are still checked and popped, so a job sees the same
  // errors and the same stack.
  if (!vm->user.IgnoreSetTransfer && !install_transfer(functions)) return false;
  pop_operands(count);
  return true;
}

}  // namespace

namespace op {

bool setblackgeneration() {
  return set_black_function(&color_settings::black_generation, 0);
}
bool setundercolorremoval() {
  // Unlike black generation, a function object may give results below 0 here, down to -1.
  return set_black_function(&color_settings::undercolor_removal, -1);
}
bool currentblackgeneration() {
  return push_operand(current_gstate->colour.settings->black_generation.function);
}
bool currentundercolorremoval() {
  return push_operand(current_gstate->colour.settings->undercolor_removal.function);
}

bool settransfer() {
  return set_transfer(1);
}
bool setcolortransfer() {
  return set_transfer(color_settings::kTransfers);
}
bool currenttransfer() {
  return push_operand(current_gstate->colour.settings->transfer[color_settings::kGray].function);
}
bool currentcolortransfer() {
  int pushed = 0;
  for (const tone_setting& setting : current_gstate->colour.settings->transfer) {
    // Takes back what was pushed, so a failure leaves no partial set on the stack.
    if (!push_operand(setting.function)) return pop_operands(pushed), false;
    ++pushed;
  }
  return true;
}

}  // namespace op
}  // namespace rip
