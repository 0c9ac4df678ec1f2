// The operators on dictionaries and on the dictionary stack.
#include "core/interp/access.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/elements.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/shadow.h"

namespace rip {
namespace {

// Creates, fills and searches dictionaries and keeps the dictionary stack. begin, end and
// cleardictstack change that stack through dictstack_push and dictstack_pop, which keep stack_uses
// in step with it. The search that load, store and where share relies on this count to decide
// whether the dictionary remembered by a name may stand for a full search. A null from a lookup
// means either a missing key or an error, so pending_error is cleared beforehand and read
// afterwards.
constexpr int kMostPairs = 0x10000;

// Whether the dictionary that the name remembers can stand for a search of the dictionary stack.
bool found_by_cache(const ps_object& key) {
  // With stack_uses at zero the remembered dictionary isn't on the stack, so it says nothing about
  // what a search would find there.
  return key.is(PsType::name) && key.name->cache_dict && key.name->cache_dict->stack_uses;
}

// The topmost dictionary that holds the key, and the key's value; null without an error when none
// does.
const ps_object* find_on_stack(const ps_object& key, ps_object*& value) {
  pending_error = PsError::none;
  value = nullptr;
  for (int i = 0; i < dictionary_stack.count(); ++i) {
    const ps_object* dict = stack_index(i, dictionary_stack);
    // With a usable cache the other dictionaries are skipped without a lookup. This is right only
    // as long as cache_dict is the topmost dictionary on the stack that holds the name.
    if (found_by_cache(key) && key.name->cache_dict != dict->dict) continue;
    value = dict_lookup_checked(*dict, key);
    if (value) return dict;
    // An error ends the search, so that it isn't taken for a key missing from this one dictionary.
    if (pending_error != PsError::none) return nullptr;
  }
  return nullptr;
}

// Names whose definition means more than an entry in a dictionary.
void note_definition(const ps_object& name, ps_object& value) {
  // The substitution may replace the value, which is why def hands over a copy.
  if (name.name->flags & kNameShadowed) shadow_substitute(name.name, value);
  if ((name.name->flags & kNameRedefinitionNoted) && current_dictionary().dict != systemdict.dict) {
    vm->setcmykcolor_redefined = true;
  }
}

bool check_dict_and_key() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  return operand(1).is(PsType::dict) || raise_error(PsError::typecheck);
}

}  // namespace

bool dictstack_push(const ps_object& dict) {
  if (!push_object(dict, dictionary_stack)) return false;
  // Counted only after the push has succeeded, so a full stack leaves the count right.
  ++dict.dict->stack_uses;
  return true;
}

void dictstack_pop() {
  // Must precede the pop, because afterwards the current dictionary is a different one.
  --current_dictionary().dict->stack_uses;
  pop_object(dictionary_stack);
}

namespace op {

bool dict() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  int32_t capacity = operand(0).integer;
  if (capacity < 0) return raise_error(PsError::rangecheck);
  // The capacity may be 0 to 65535; 65536 is a limitcheck.
  if (capacity > 0xffff) return raise_error(PsError::limitcheck);
  ps_object result;
  if (!dict_create(capacity, result)) return false;
  operand(0) = result;
  return true;
}

bool maxlength() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(operand(0))) return raise_error(PsError::invalidaccess);
  operand(0) = ps_integer(static_cast<int32_t>(dict_capacity(operand(0))));
  return true;
}

bool begin() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(operand(0))) return raise_error(PsError::invalidaccess);
  // The operand is popped only after the push, so a failure leaves it in place.
  if (!dictstack_push(operand(0))) return false;
  pop_operands(1);
  return true;
}

bool end() {
  // The permanent dictionaries at the bottom can't be taken off: with three of them, a count of
  // three is already an underflow.
  if (dictionary_stack.count() <= permanent_dictionaries()) {
    return raise_error(PsError::dictstackunderflow);
  }
  dictstack_pop();
  return true;
}

bool cleardictstack() {
  while (dictionary_stack.count() > permanent_dictionaries()) dictstack_pop();
  return true;
}

bool def() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& key = operand(1);
  // A copy, so that the operand stays unchanged for the error if a substituted value can't be
  // inserted.
  ps_object value = operand(0);
  constexpr uint16_t kNoted = kNameShadowed | kNameRedefinitionNoted;
  if (key.is(PsType::name) && (key.name->flags & kNoted)) note_definition(key, value);
  if (!dict_insert(current_dictionary(), key, value)) return false;
  pop_operands(2);
  return true;
}

bool load() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  ps_object* value;
  if (!find_on_stack(operand(0), value)) {
    // An error from the lookup itself is already pending and must not be replaced by undefined.
    if (pending_error != PsError::none) return false;
    return raise_error_errorinfo(PsError::undefined, ps_null(), operand(0));
  }
  operand(0) = *value;
  return true;
}

bool store() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  ps_object* value;
  const ps_object* dict = find_on_stack(operand(1), value);
  if (!dict) {
    if (pending_error != PsError::none) return false;
    // A key that no dictionary on the stack holds is defined in the current one.
    dict = &current_dictionary();
  }
  if (!dict_insert(*dict, operand(1), operand(0))) return false;
  pop_operands(2);
  return true;
}

bool known() {
  if (!check_dict_and_key()) return false;
  pending_error = PsError::none;
  bool found = dict_lookup_checked(operand(1), operand(0));
  // Without this a failed lookup would be reported to the program as `false`.
  if (!found && pending_error != PsError::none) return false;
  pop_operands(1);
  operand(0) = ps_boolean(found);
  return true;
}

bool where() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  ps_object* value;
  const ps_object* dict = find_on_stack(operand(0), value);
  if (dict) {
    // The key's slot takes the dictionary, and `true` goes on top. A miss leaves just `false` in
    // that slot.
    operand(0) = *dict;
    return push_boolean(true);
  }
  if (pending_error != PsError::none) return false;
  operand(0) = ps_boolean(false);
  return true;
}

bool undef() {
  if (!check_dict_and_key()) return false;
  const ps_object& key = operand(0);
  bool impossible = key.is(PsType::string) && key.length > 127;  // no name is that long
  // A string of 128 bytes or more skips the removal and counts as a key that isn't there: the
  // operands go and no error is raised.
  if (!impossible && !dict_remove(operand(1), key, true)) return false;
  pop_operands(2);
  return true;
}

bool currentdict() {
  return push_operand(current_dictionary());
}

bool countdictstack() {
  return push_integer(dictionary_stack.count());
}

bool dictstack() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& array = operand(0);
  if (!array.is_array()) return raise_error(PsError::typecheck);
  if (!writable(array)) return raise_error(PsError::invalidaccess);
  size_t count = static_cast<size_t>(dictionary_stack.count());
  if (array.length < count) return raise_error(PsError::rangecheck);
  // Copied from the base upwards, so element 0 is the bottom dictionary and the last one is the
  // current one.
  if (!overwrite_elements(array, 0, dictionary_stack.base, count)) return false;
  // Only the operand's length changes: five dictionaries in an array of 20 leave an array of
  // length 5.
  operand(0).length = static_cast<uint16_t>(count);
  return true;
}

bool leftangles() {
  return push_operand(ps_mark());
}

bool rightangles() {
  int count = operands_above_mark();
  if (count < 0) return raise_error(PsError::unmatchedmark);
  // Up to 131071 objects pass here. As an odd count is refused next, the most is 131070, or 65535
  // pairs, the same limit as in `dict`.
  if (count >= 2 * kMostPairs) return raise_error(PsError::limitcheck);
  if (count % 2) return raise_error(PsError::rangecheck);
  // All keys and values are checked before the dictionary is made. It is created in the VM that
  // vm->global selects, and global VM may not refer to local objects.
  for (int i = 0; i < count; ++i) {
    if (!may_hold(vm->global, operand(i))) return raise_error(PsError::invalidaccess);
  }
  ps_object dict;
  if (!dict_create(count / 2, dict)) return false;
  // Works down from the top: for `/a 1 /b 2` the first round takes operand(1), /b, and operand(0),
  // 2.
  for (int i = 0; i < count; i += 2) {
    if (!dict_insert(dict, operand(i + 1), operand(i))) return false;
  }
  pop_operands(count);
  // The mark is on top again after the pop, and the dictionary replaces it.
  operand(0) = dict;
  return true;
}

}  // namespace op
}  // namespace rip
