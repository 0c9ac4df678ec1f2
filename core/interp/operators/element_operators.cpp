// The operators that read, write and copy the elements of arrays, strings and dictionaries alike.
#include <algorithm>
#include <cstring>

#include "core/graphics/gstate_objects.h"
#include "core/interp/access.h"
#include "core/interp/elements.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"

namespace rip {
namespace {

// Reads, writes and copies the contents of arrays, strings, dictionaries and graphics states, with
// the types of the operands choosing the helper. Helpers receive references into the operand
// stack, so they pop operands only after the last use of them. Array elements are saved for a
// later restore before they change, and a global array refuses local objects; string bytes are
// written directly. Intervals share storage with the object that they were taken from.
bool get_from_dict() {
  const ps_object& dict = operand(1);
  const ps_object& key = operand(0);
  pending_error = PsError::none;
  const ps_object* value = dict_lookup_checked(dict, key);
  if (!value) {
    if (pending_error != PsError::none) return false;
    return raise_error_errorinfo_sysname(PsError::undefined, sys::Info, key);
  }
  operand(1) = *value;
  pop_operands(1);
  return true;
}

// A long string keeps its length in a record of its own, since the object's length field has only
// 16 bits.
uint32_t element_count(const ps_object& container) {
  return container.is(PsType::long_string) ? container.longstring->length : container.length;
}

// The index must lie between 0 and the count less one. A length of zero therefore admits no index.
bool index_in_range(const ps_object& index, const ps_object& container) {
  return static_cast<uint32_t>(index.integer) < element_count(container) && index.integer >= 0;
}

bool put_byte(const ps_object& string, const ps_object& index, const ps_object& value) {
  if (!index.is(PsType::integer) || !value.is(PsType::integer)) {
    return raise_error(PsError::typecheck);
  }
  if (!writable(string)) return raise_error(PsError::invalidaccess);
  // A value outside 0 to 255 is refused rather than cut down to a byte.
  if (!index_in_range(index, string) || value.integer < 0 || value.integer > 255) {
    return raise_error(PsError::rangecheck);
  }
  uint8_t* bytes = string.is(PsType::long_string) ? string.longstring->bytes : string.string;
  bytes[index.integer] = static_cast<uint8_t>(value.integer);
  pop_operands(3);
  return true;
}

bool put_element(const ps_object& array, const ps_object& index, const ps_object& value) {
  if (!index.is(PsType::integer)) return raise_error(PsError::typecheck);
  if (!writable(array)) return raise_error(PsError::invalidaccess);
  if (!index_in_range(index, array)) return raise_error(PsError::rangecheck);
  bool global = array.global();
  // A global array must not refer to a local object, which a restore could take away while the
  // array lives on.
  if (!may_hold(global, value)) return raise_error(PsError::invalidaccess);
  ps_object& slot = array.array[index.integer];
  // An element already written since the latest save carries the present level and needs no second
  // saving. Only one with an older level has content that a restore must bring back.
  if (slot.level() < vm->save_level && !save_objects_before_write(&slot, 1, global)) return false;
  store_element(slot, value, vm_flags(global));
  pop_operands(3);
  return true;
}

bool put_entry(const ps_object& dict, const ps_object& key, const ps_object& value) {
  // Names of this kind are noted only when they are defined outside systemdict, the same rule that
  // def follows.
  bool noted = key.is(PsType::name) && (key.name->flags & kNameRedefinitionNoted);
  if (noted && dict.dict != systemdict.dict) vm->setcmykcolor_redefined = true;
  if (!dict_insert(dict, key, value)) return false;
  pop_operands(3);
  return true;
}

bool copy_operands(int count) {
  // The count on top is not among the objects that can be copied, hence the one less.
  if (count < 0 || count > operand_count() - 1) return raise_error(PsError::rangecheck);
  pop_operands(1);
  for (int i = 0; i < count; ++i) {
    // The index stays the same because every push shifts the operands by one. For `a b 2 copy`,
    // operand(1) is a in the first round and b in the second, which leaves a b a b.
    if (!push_operand(operand(count - 1))) return false;
  }
  return true;
}

// The destination may be longer than the source but not shorter. Nothing has been written yet when
// this fails.
bool check_copy(const ps_object& from, const ps_object& to) {
  if (!readable(from) || !writable(to)) return raise_error(PsError::invalidaccess);
  return from.length <= to.length || raise_error(PsError::rangecheck);
}

// Leaves the part of the destination that was written.
bool leave_copied(ps_object& from, const ps_object& to) {
  // Kept before the slot is overwritten with the destination. Three bytes copied into a string of
  // ten leave a string of length 3 in the destination's storage.
  uint16_t length = from.length;
  from = to;
  from.length = length;
  // An empty result keeps no pointer into the destination.
  if (length == 0) from.bits = 0;
  pop_operands(1);
  return true;
}

bool copy_dict(ps_object& from, const ps_object& to) {
  if (!dict_copy(from, to)) return false;
  // In language level 1 the copy takes over the access of the source along with its entries.
  if (vm->language_level == 1) to.dict->header.set_access(from.dict->header.access());
  from = to;
  pop_operands(1);
  return true;
}

bool copy_gstate(ps_object& from, const ps_object& to) {
  if (!readable(from) || !writable(to)) return raise_error(PsError::invalidaccess);
  // A graphics state copied onto itself needs no storing.
  if (from.gstate != to.gstate && !gstate_object_store(to, *from.gstate)) return false;
  from = to;
  pop_operands(1);
  return true;
}

}  // namespace

namespace op {

bool get() {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  ps_object& container = operand(1);
  const ps_object& index = operand(0);
  // Dictionaries go first, because their keys needn't be integers as the check below demands.
  if (container.is(PsType::dict)) return get_from_dict();
  if (!index.is(PsType::integer)) return raise_error(PsError::typecheck);
  if (container.is_composite() && !readable(container)) {
    return raise_error(PsError::invalidaccess);
  }
  if (!index_in_range(index, container)) return raise_error(PsError::rangecheck);
  if (container.is_array()) {
    // `container` refers to the operand's slot, so the element replaces the array there and only
    // the index is left to pop.
    container = container.array[index.integer];
  } else if (is_any_string(container)) {
    // char may be signed, so without the cast a byte of 200 could come out as -56.
    container = ps_integer(static_cast<uint8_t>(string_text(container)[index.integer]));
  } else {
    return raise_error(PsError::typecheck);
  }
  pop_operands(1);
  return true;
}

bool put() {
  if (!has_operands(3)) return raise_error(PsError::stackunderflow);
  const ps_object& container = operand(2);
  switch (container.type()) {
    case PsType::dict:
      return put_entry(container, operand(1), operand(0));
    case PsType::array:
    case PsType::packed_array:
      return put_element(container, operand(1), operand(0));
    case PsType::string:
    case PsType::long_string:
      return put_byte(container, operand(1), operand(0));
    default:
      return raise_error(PsError::typecheck);
  }
}

bool copy() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  // An integer on top asks for copies of operands, so `0 copy` is valid with no second operand.
  // The check for two operands has to wait until after this.
  if (operand(0).is(PsType::integer)) return copy_operands(operand(0).integer);
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  ps_object& from = operand(1);
  const ps_object& to = operand(0);
  if (to.is(PsType::dict) && from.is(PsType::dict)) return copy_dict(from, to);
  if (to.is(PsType::gstate) && from.is(PsType::gstate)) return copy_gstate(from, to);
  if (to.is(PsType::string) && from.is(PsType::string)) {
    if (!check_copy(from, to)) return false;
    // Both strings may be intervals of the same bytes, so the ranges can overlap. With length zero
    // a pointer may be null, and the call is left out.
    if (from.length) std::memmove(to.string, from.string, from.length);
    return leave_copied(from, to);
  }
  if (to.is_array() && from.is_array()) {
    if (!check_copy(from, to)) return false;
    if (!overwrite_elements(to, 0, from.array, from.length)) return false;
    return leave_copied(from, to);
  }
  return raise_error(PsError::typecheck);
}

bool length() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object& object = operand(0);
  uint32_t length = 0;
  if (object.is(PsType::name)) {
    object = ps_integer(object.name->length);
    // A name has no access to check and is finished here.
    return true;
  }
  if (!object.is(PsType::dict) && !object.is_array() && !is_any_string(object)) {
    return raise_error(PsError::typecheck);
  }
  if (!readable(object)) return raise_error(PsError::invalidaccess);
  if (object.is(PsType::dict)) {
    // A dictionary can go on in further parts chained by `link`, and the chain ends at a link that
    // is no dictionary. Parts with 20, 20 and 5 entries used give a length of 45.
    for (const ps_object* part = &object; part->is(PsType::dict); part = &part->dict->link) {
      length += part->dict->used;
    }
  } else {
    length = element_count(object);
  }
  object = ps_integer(static_cast<int32_t>(length));
  return true;
}

bool getinterval() {
  if (!has_operands(3)) return raise_error(PsError::stackunderflow);
  ps_object& whole = operand(2);
  const ps_object& first = operand(1);
  const ps_object& count = operand(0);
  if (!count.is(PsType::integer) || !first.is(PsType::integer) ||
      (!whole.is_array() && !whole.is(PsType::string))) {
    return raise_error(PsError::typecheck);
  }
  if (!readable(whole)) return raise_error(PsError::invalidaccess);
  // The sum is made in 64 bits, as 2147483647 plus 1 would overflow an int. A start equal to the
  // length is allowed when the count is 0.
  if (first.integer < 0 || count.integer < 0 ||
      int64_t{first.integer} + count.integer > whole.length) {
    return raise_error(PsError::rangecheck);
  }
  // No elements are copied. For a string of length 10, start 3 and count 4 move its pointer by
  // three and set its length to 4, so a later write shows in both.
  whole.length = static_cast<uint16_t>(count.integer);
  if (whole.length == 0) {
    // An empty interval drops its pointer instead of advancing it.
    whole.bits = 0;
  } else if (whole.is(PsType::string)) {
    whole.string += first.integer;
  } else {
    whole.array += first.integer;
  }
  pop_operands(2);
  return true;
}

bool putinterval() {
  if (!has_operands(3)) return raise_error(PsError::stackunderflow);
  const ps_object& to = operand(2);
  const ps_object& first = operand(1);
  const ps_object& from = operand(0);
  bool strings = to.is(PsType::string) && from.is(PsType::string);
  // The source may be a packed array, but the destination may not.
  bool arrays = to.is(PsType::array) && from.is_array();
  if (!first.is(PsType::integer) || (!strings && !arrays)) return raise_error(PsError::typecheck);
  if (!writable(to) || !readable(from)) return raise_error(PsError::invalidaccess);
  // The source has to fit as a whole: three elements at start 7 fill an array of 10 exactly, while
  // four would reach 11 and raise a rangecheck.
  if (first.integer < 0 || int64_t{first.integer} + from.length > to.length) {
    return raise_error(PsError::rangecheck);
  }
  if (arrays) {
    size_t start = static_cast<size_t>(first.integer);
    // Goes through overwrite_elements, as astore and copy do, rather than moving the objects
    // directly like the bytes below.
    if (!overwrite_elements(to, start, from.array, from.length)) return false;
  } else if (from.length) {
    std::memmove(to.string + first.integer, from.string, from.length);
  }
  pop_operands(3);
  return true;
}

}  // namespace op
}  // namespace rip
