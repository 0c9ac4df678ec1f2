// The operators that ask for and change an object's type, executable attribute and access.
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Answers questions about the object on top of the stack and changes its attributes in place.
// Access can be lowered but not raised, and levels are compared as numbers, with more rights
// ranking higher. For a dictionary the access lies in the header of its record, so a change shows
// through every reference to it; for other types it is set in the object on the stack. The checks
// replace the object they ask about with a boolean.
bool set_executable(bool on) {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  operand(0).set_executable(on);
  return true;
}

bool has_access(PsType type) {
  switch (type) {
    case PsType::dict:
    case PsType::string:
    case PsType::file:
    case PsType::array:
    case PsType::packed_array:
    case PsType::gstate:
    case PsType::long_string:
      return true;
    default:
      return false;
  }
}

// Compares the records and not the objects, so any reference to one of these dictionaries is
// recognised.
bool is_permanent(const ps_object& dict) {
  for (const ps_object* permanent : {&systemdict, &userdict, &globaldict}) {
    if (permanent->is(PsType::dict) && permanent->dict == dict.dict) return true;
  }
  return false;
}

// A dictionary's extensions are lowered with it, so that a value answers alike wherever it lies.
bool lower_dict_access(const ps_object& dict, uint8_t access) {
  // Only the removal of all access is refused for the permanent dictionaries; `readonly` is let
  // through.
  if (access == kNoAccess && is_permanent(dict)) return raise_error(PsError::invalidaccess);
  for (const ps_object* part = &dict; part->is(PsType::dict); part = &part->dict->link) {
    ps_object& header = part->dict->header;
    // A dictionary that is already lower is left as it is and counts as success, whereas
    // lower_access raises invalidaccess for other types.
    if (header.access() < access) return true;
    // A header from before the current save must be recorded before it changes, or `restore`
    // couldn't bring the old access back. This has to come before set_access.
    if (header.level() < vm->save_level && !save_dict_before_write(part->dict)) return false;
    header.set_access(access);
  }
  return true;
}

bool lower_access(ps_object& object, uint8_t access) {
  if (!has_access(object.type())) return raise_error(PsError::typecheck);
  // Dictionaries and gstates have no execute-only state, so `executeonly` gives a typecheck for
  // them.
  bool has_execute_only = !object.is(PsType::dict) && !object.is(PsType::gstate);
  if (access == kExecuteOnly && !has_execute_only) return raise_error(PsError::typecheck);
  if (object.is(PsType::dict)) return lower_dict_access(object, access);
  // Asking for the access the object already has passes this test; asking for more is an error.
  if (object.access() < access) return raise_error(PsError::invalidaccess);
  // A file that can be written has no read-only half.
  if (object.is(PsType::file) && object.access() == kUnlimited && access != kNoAccess) {
    return raise_error(PsError::invalidaccess);
  }
  object.set_access(access);
  return true;
}

bool lower_top_access(uint8_t access) {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  return lower_access(operand(0), access);
}

bool check_access(uint8_t wanted) {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object& object = operand(0);
  if (!has_access(object.type())) return raise_error(PsError::typecheck);
  // The access is worked out before the assignment overwrites the object. `rcheck` asks for at
  // least read-only and `wcheck` for unlimited access.
  object = ps_boolean(effective_access(object) >= wanted);
  return true;
}

}  // namespace

namespace op {

bool type() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object& object = operand(0);
  // To a program an infinity is a real like any other.
  PsType type = object.is(PsType::infinity) ? PsType::real : object.type();
  // Relies on the type names standing in the system names in the order of PsType, with
  // `integertype` belonging to the type numbered 1. A change to either order must be made in both.
  object = sys_name(sys::integertype - 1 + static_cast<int>(type), true);
  return true;
}

bool cvlit() {
  return set_executable(false);
}

bool cvx() {
  return set_executable(true);
}

bool xcheck() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  operand(0) = ps_boolean(operand(0).executable());
  return true;
}

bool executeonly() {
  return lower_top_access(kExecuteOnly);
}

bool noaccess() {
  return lower_top_access(kNoAccess);
}

bool readonly() {
  return lower_top_access(kReadOnly);
}

bool rcheck() {
  return check_access(kReadOnly);
}

bool wcheck() {
  return check_access(kUnlimited);
}

}  // namespace op
}  // namespace rip
