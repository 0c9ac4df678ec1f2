// `shadowop` and `defineop`: procedures in the place of operators.
#include "core/interp/shadow.h"

#include <algorithm>

#include "core/devices/files/file_record.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/execution_stack.h"
#include "core/interp/internal_operators.h"
#include "core/interp/stack.h"
#include "memory/mm.h"

namespace rip {

// The operators as they were before anything took their place, at the same indices as
// operator_table. shadows_init fills it; run_shadowed, function_of and seal go back to it for the
// real function.
operator_entry built_in_operators[sys::kCount];

namespace {

using Function = bool (*)();

// Inside a substitute the operators are the built-in ones, so that it can call what it replaces.
bool substitute_running = false;

// Raises undefined itself when the entry is missing or is no dictionary, so callers just return
// false on null.
const ps_object* find_internal_dict(int system_name) {
  const ps_object* dict = dict_lookup(internaldict, system_name);
  if (dict && dict->is(PsType::dict)) return dict;
  raise_error(PsError::undefined);
  return nullptr;
}

// Runs one object to its end.
bool run_now(const ps_object& object) {
  // The next run_interpreter uses the permission up, so it covers this run and not the runs nested
  // in it.
  RestoresPass pass;  // it may stand for restore
  return push_execution(object) && run_interpreter(1);
}

// ---------------------------------------------------------------- checking what is given

bool is_table_operator(const ps_object& name) {
  // The number is tested first because it serves as an index. A system name whose entry has no
  // function is no operator either.
  int number = name.name->system_number;
  return number >= 0 && operator_table[number].function;
}

bool check_substitute(const ps_object& value) {
  if (!value.is(PsType::file)) return check_runnable(value);
  return (may_run(value) && value.file->is_input()) || raise_error(PsError::invalidaccess);
}

// Every entry is checked before the first takes effect. `refused` tells keys that are taken.
template <typename Refused>
bool check_substitutes(Refused refused) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& dict = operand(0);
  if (!dict.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(dict)) return raise_error(PsError::invalidaccess);
  // A false from the callback carries the error already raised. The dictionary stays on the
  // operand stack, since callers walk it a second time to store the entries.
  return dict_each(dict, [&](const ps_object& key, ps_object& value) {
    if (!key.is(PsType::name)) return raise_error(PsError::undefinedresult);
    if (refused(key)) return raise_error(PsError::invalidaccess);
    return check_substitute(value);
  });
}

// ---------------------------------------------------------------- shadowed operators

int executing_number() {
  // Holds only while current_object points into operator_table, where the distance from the start
  // is the system name number. Entries made by define_operator lie elsewhere, so run_shadowed must
  // never become their function.
  return static_cast<int>(current_object.op - operator_table);
}

// Stands in the table for each shadowed operator and decides anew at every call. The built-in
// function runs inside a substitute, while the device is a character cache, and when the
// substitute is null or gone.
bool run_shadowed() {
  int number = executing_number();
  Function function = built_in_operators[number].function;
  if (substitute_running || current_gstate->device_kind == DeviceKind::character_cache) {
    return function();
  }
  const ps_object* dict = find_internal_dict(sys::shadowproc);
  if (!dict) return false;
  const ps_object* substitute = dict_lookup(*dict, number);
  // A restore has taken it back.
  if (!substitute) operator_table[number] = built_in_operators[number];
  if (!substitute || substitute->is(PsType::null)) return function();
  // Cleared whether or not the run completed, or shadowing would stay off for good. A plain false
  // will do, because this point is reached only while the flag is not set.
  substitute_running = true;
  bool completed = run_now(*substitute);
  substitute_running = false;
  return completed;
}

// An operator is redirected in its table entry, which reaches objects that already point there,
// and it loses its shortcut. Any other name has no such entry and gets a flag, which
// shadow_substitute clears once the substitute is gone.
void shadow(const ps_object& name) {
  if (is_table_operator(name)) {
    operator_entry& entry = operator_table[name.name->system_number];
    entry.function = run_shadowed;
    entry.shortcut = Shortcut::none;
  } else {
    name.name->flags |= kNameShadowed;
  }
}

// ---------------------------------------------------------------- defined operators

bool run_defined() {
  // The procedure is looked up by the name in the operator's entry at each call, so one function
  // serves all names defined this way, and a changed procedure counts from the next call.
  const ps_object* dict = find_internal_dict(sys::defineop);
  const ps_object* procedure =
      dict ? dict_lookup(*dict, ps_name(current_object.op->name)) : nullptr;
  return procedure ? run_now(*procedure) : raise_error(PsError::unregistered);
}

// The function under a new name: that of the operator itself, whatever stands in its place now.
Function function_of(const ps_object& value) {
  // For a shadowed operator the built-in function is taken, since run_shadowed could not work out
  // a number from an entry outside the table.
  if (!value.is(PsType::operator_)) return run_defined;
  return value.op->function == run_shadowed ? built_in_operators[value.op - operator_table].function
                                            : value.op->function;
}

bool define_operator(const ps_object& name, const ps_object& value) {
  if (value.is(PsType::null)) return dict_remove(systemdict, name, false);
  // The entry is put in global VM whatever the current mode, because the object stored in
  // systemdict points to it.
  auto* entry = vm_new<operator_entry>(mm_vm_global);
  if (!entry) return raise_error(PsError::VMerror);
  *entry = {function_of(value), name.name};
  ps_object defined = ps_simple(ps_tag(PsType::operator_, 0, true));
  defined.op = entry;
  return dict_insert_name(systemdict, name, defined);
}

// ---------------------------------------------------------------- the system's own procedures

void seal(ps_object& object) {
  // The object is turned to the built-in entry, so a later shadowop does not change what a sealed
  // procedure calls. The pointer is compared as well as the number, because a defined operator may
  // bear a system name and yet have an entry of its own.
  if (object.is(PsType::operator_)) {
    const int number = object.op->name->system_number;
    const bool is_replaceable = number >= 0 && object.op == &operator_table[number];
    if (is_replaceable) object.op = &built_in_operators[number];
  }
  if (!object.is_array() || !object.executable()) return;
  object.set_access(kExecuteOnly);
  // Elements are changed in place, so whoever shares the array sees them sealed too. Nested
  // procedures are followed; literal arrays are not.
  std::for_each_n(object.array, object.length, seal);
}

bool seal_operand() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  ps_object object = operand(0);
  pop_operands(1);
  // In a dictionary the values themselves are sealed, not the dictionary's access.
  if (!object.is(PsType::dict)) return seal(object), true;
  return dict_each(object, [](const ps_object&, ps_object& value) { return seal(value), true; });
}

}  // namespace

bool seal_init() {
  return define_internal_operator<seal_operand>("seal");
}

void shadows_init() {
  // The entry of abs tells a first start from a later one: it is empty until the copy below has
  // been made. The first time, operator_table must be filled already; later the copy goes the
  // other way and removes every redirection.
  const bool started_before = built_in_operators[sys::abs].function;
  if (started_before) {
    std::ranges::copy(built_in_operators, operator_table);
  } else {
    std::ranges::copy(operator_table, built_in_operators);
  }
}

// A missing dictionary raises nothing here; it counts as no substitute and clears the flag. A null
// substitute leaves both value and flag alone.
void shadow_substitute(name_record* name, ps_object& value) {
  const ps_object* dict = dict_lookup(internaldict, sys::shadowproc);
  const ps_object* substitute =
      dict && dict->is(PsType::dict) ? dict_lookup(*dict, ps_name(name)) : nullptr;
  if (!substitute) {
    name->flags &= static_cast<uint16_t>(~kNameShadowed);
  } else if (!substitute->is(PsType::null)) {
    value = *substitute;
  }
}

namespace op {

bool shadowop() {
  const ps_object* shadows = find_internal_dict(sys::shadowproc);
  if (!shadows) return false;
  const ps_object* defined = dict_lookup(rip::internaldict, sys::defineop);
  auto is_defined = [&](const ps_object& key) {
    return defined && defined->is(PsType::dict) && dict_lookup(*defined, key);
  };
  if (!check_substitutes(is_defined)) return false;
  bool stored = dict_each(operand(0), [&](const ps_object& key, ps_object& value) {
    // Stored before the name is redirected, since run_shadowed would take a missing entry for one
    // that a restore took back. If storing fails midway, earlier entries stay in effect and the
    // operand stays on the stack.
    if (!dict_insert(*shadows, key, value)) return false;
    shadow(key);
    return true;
  });
  if (stored) pop_operands(1);
  return stored;
}

bool defineop() {
  const ps_object* defined = find_internal_dict(sys::defineop);
  if (!defined || !check_substitutes(is_table_operator)) return false;
  bool stored = dict_each(operand(0), [&](const ps_object& key, ps_object& value) {
    // A null is stored here too while the name leaves systemdict, so shadowop goes on refusing
    // that key.
    return dict_insert(*defined, key, value) && define_operator(key, value);
  });
  if (stored) pop_operands(1);
  return stored;
}

}  // namespace op
}  // namespace rip
