// The operators that begin with "@". They do what the prologue of one drawing program would, which
// keeps in a dictionary of its own whether the current ink overprints, and a table of its inks.
#include <utility>

#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"

namespace rip {
namespace {

// Keeps the overprint flag of the graphics state in step with the `inkoverprint` entry that the
// prologue holds. Most operators here first ask whether the prologue's dictionary can be found on
// the dictionary stack, and otherwise drop their operand or act as plain setoverprint.
// at_overprintprocess goes furthest: it looks up the inks of a colour in `spots`, then stores the
// outcome in both places.
bool prologue_is_there() {
  return dict_stack_lookup(sys_name(sys::FreeHandDict));
}

// An entry that is missing or no boolean matches neither value, so inkoverprint_sync then writes
// it afresh.
bool inkoverprint_is(bool wanted) {
  const ps_object* value = dict_stack_lookup(sys_name(sys::inkoverprint));
  return value && value->is(PsType::boolean) && (value->integer != 0) == wanted;
}

bool inkoverprint_sync(bool overprint) {
  const ps_object name = sys_name(sys::inkoverprint);
  const ps_object* dict = dict_stack_where(name);
  // Changes the entry where it is already defined; only an unknown name goes into the current
  // dictionary.
  return inkoverprint_is(overprint) ||
         dict_insert(dict ? *dict : current_dictionary(), name, ps_boolean(overprint));
}

bool check_array(const ps_object& object, int least) {
  if (!object.is_array()) return raise_error(PsError::typecheck);
  if (!readable(object)) return raise_error(PsError::invalidaccess);
  return object.length >= least || raise_error(PsError::rangecheck);
}

bool ink_overprints(int ink, bool& overprint) {
  constexpr int kFlag = 5;
  const ps_object* spots = dict_stack_lookup(sys_name(sys::spots));
  if (!spots) return raise_error(PsError::undefined);
  // At least four inks must be listed even when ink 0 is asked for; ink 6 needs seven. The flag at
  // index 5 needs an entry of six elements.
  if (!check_array(*spots, std::max(4, ink + 1)) || !check_array(spots->array[ink], kFlag + 1)) {
    return false;
  }
  const ps_object& flag = spots->array[ink].array[kFlag];
  overprint = flag.integer;
  return flag.is(PsType::boolean) || raise_error(PsError::typecheck);
}

}  // namespace

namespace op {

bool at_setcmykoverprint() {
  const bool before = std::exchange(vm->user.OverprintProcess, false);
  bool done = setcmykcolor();
  // Put back whether or not the colour could be set, so the parameter is off for this one call
  // only.
  vm->user.OverprintProcess = before;
  return done;
}

bool at_setoverprint() {
  // While the current ink overprints, the operand is dropped and overprinting stays as it is.
  return prologue_is_there() && inkoverprint_is(true) ? pop() : setoverprint();
}

bool at_setinkoverprint() {
  if (!prologue_is_there()) return pop();
  bool given = operand_count() > 0 && operand(0).is(PsType::boolean);
  // A missing or wrong operand skips the dictionary and is left for setoverprint to deal with.
  return (!given || inkoverprint_sync(operand(0).integer)) && setoverprint();
}

// The colour overprints when one of the inks that it has does.
bool at_overprintprocess() {
  if (!prologue_is_there()) return pop();
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object tints = operand(0);
  if (!check_array(tints, 4)) return false;
  bool overprint = false;
  // Runs from the last ink down and stops at the first that overprints. For tints 0 0 0 1 0.5 ink
  // 4 is looked up, then ink 3 only if ink 4 does not overprint; inks with tint 0 need no valid
  // entry.
  for (int ink = tints.length - 1; ink >= 0 && !overprint; --ink) {
    const ps_object& tint = tints.array[ink];
    if (!is_finite_number(tint) || tint.executable()) return raise_error(PsError::typecheck);
    if (number_value(tint) != 0 && !ink_overprints(ink, overprint)) return false;
  }
  // The dictionary comes first, so if it cannot be written the graphics state is unchanged and the
  // operand still on the stack.
  if (!inkoverprint_sync(overprint)) return false;
  current_gstate->colour.overprint[0] = overprint;
  return pop();
}

}  // namespace op
}  // namespace rip
