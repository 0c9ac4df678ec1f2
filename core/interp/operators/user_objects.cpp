// User objects: kept in an array in userdict, so that programs can refer to them by number.
#include <algorithm>

#include "core/interp/access.h"
#include "core/interp/elements.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Stores, clears and runs objects by index in the UserObjects array of userdict. Each operator
// checks its index operand and then looks the array up afresh, since a program can replace or
// remove it. Defining creates the array when there is none and moves to a larger one when the
// index doesn't fit, while the other two work with what is there. Operands are popped only after
// the steps before have succeeded.
constexpr int kMost = 65535;

// Sets `found` to null when there is no such array.
bool find_user_objects(ps_object*& found) {
  // The pointer leads to the value itself, so it is good only until that entry is written again.
  found = userdict_lookup(sys_name(sys::UserObjects));
  if (!found) return true;
  if (!found->is(PsType::array)) return raise_error(PsError::typecheck);
  return !found->global() || raise_error(PsError::invalidaccess);
}

// An array that has a place for the index, with what was defined before.
bool grow_user_objects(const ps_object* old, int index, ps_object& objects) {
  // The array must be local, because find_user_objects refuses a global one.
  VmMode local(false);
  // Half as much again as the index, so that not every new index means a copy: index 10 gives 75
  // places, 100 gives 150, and 60000 is cut to 65535. As the caller keeps the index below kMost,
  // the length is always greater than the index.
  int length = std::min(std::max(index, 50) * 150 / 100, kMost);
  if (!make_array(static_cast<size_t>(length), objects)) return false;
  // The old elements are copied before the new array is entered in userdict. If the copy fails,
  // the old array is still the one in use.
  if (old && !overwrite_elements(objects, 0, old->array, old->length)) return false;
  return dict_insert(userdict, sys_name(sys::UserObjects), objects);
}

bool check_index(int operands) {
  if (!has_operands(operands)) return raise_error(PsError::stackunderflow);
  // The index is the deepest operand of each operator, hence the last of those asked for.
  return operand(operands - 1).is(PsType::integer) || raise_error(PsError::typecheck);
}

bool in_range(const ps_object& objects, int32_t index) {
  return (index >= 0 && index < objects.length) || raise_error(PsError::rangecheck);
}

bool store_object(const ps_object& objects, int32_t index, const ps_object& value) {
  if (!writable(objects)) return raise_error(PsError::invalidaccess);
  return overwrite_elements(objects, static_cast<size_t>(index), &value, 1);
}

}  // namespace

namespace op {

bool defineuserobject() {
  if (!check_index(2)) return false;
  int32_t index = operand(1).integer;
  if (index < 0) return raise_error(PsError::rangecheck);
  if (index >= kMost) return raise_error(PsError::limitcheck);
  ps_object* found;
  if (!find_user_objects(found)) return false;
  // A copy, because growing writes the entry that `found` points to. After growth `objects` holds
  // the new array.
  ps_object objects = found ? *found : ps_null();
  if (!found || index >= found->length) {
    if (!grow_user_objects(found, index, objects)) return false;
  }
  if (!store_object(objects, index, operand(0))) return false;
  pop_operands(2);
  return true;
}

bool undefineuserobject() {
  if (!check_index(1)) return false;
  ps_object* found;
  if (!find_user_objects(found)) return false;
  int32_t index = operand(0).integer;
  // Without an array there is nothing to clear and the index is just popped. Otherwise the place
  // is set to null and the array keeps its length.
  if (found && !(in_range(*found, index) && store_object(*found, index, ps_null()))) return false;
  pop_operands(1);
  return true;
}

bool execuserobject() {
  if (!check_index(1)) return false;
  ps_object* found;
  if (!find_user_objects(found)) return false;
  if (!found) return raise_error(PsError::undefined);
  if (!readable(*found)) return raise_error(PsError::invalidaccess);
  int32_t index = operand(0).integer;
  if (!in_range(*found, index)) return false;
  // Taken out before the object runs, as the program may redefine this place or the whole array.
  ps_object object = found->array[index];
  pop_operands(1);
  return execute_object(object, false);
}

}  // namespace op
}  // namespace rip
