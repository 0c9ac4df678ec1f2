// The operators that make strings and search them. What they find are substrings that share the
// bytes of their operand.
#include <cstring>

#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Makes zero-filled long strings and ordinary strings, and searches strings for others. The
// operators share two checks that raise the error themselves and leave the operands alone. The
// searches build their substrings from a copy of the operand, push what the result needs beyond
// two places, and then overwrite the two old operands. This limit applies to `string` alone;
// `longstring` makes its strings through make_long_string.
constexpr int kLongestString = 65535;

bool check_length_operand() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  return operand(0).integer >= 0 || raise_error(PsError::rangecheck);
}

bool check_search_operands() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& string = operand(1);
  const ps_object& seek = operand(0);
  if (!string.is(PsType::string) || !seek.is(PsType::string)) {
    return raise_error(PsError::typecheck);
  }
  return (readable(string) && readable(seek)) || raise_error(PsError::invalidaccess);
}

}  // namespace

// Builds a long string as a small record, which holds length and address, and a separate block of
// bytes. `string` is assigned only at the end, so it is unchanged when an allocation fails.
bool make_long_string(uint32_t length, ps_object& string) {
  // The record takes the place of one object.
  static_assert(sizeof(long_string) <= sizeof(ps_object));
  void* block = vm_alloc_objects(1);
  // A length of 0 takes no bytes and leaves the address null, which is why the next test asks for
  // bytes only when there is a length.
  uint8_t* bytes = length && block ? vm_alloc_bytes(length) : nullptr;
  if (!block || (length && !bytes)) return false;
  if (length) std::memset(bytes, 0, length);
  ps_object result = ps_simple(ps_tag(PsType::long_string, kUnlimited));
  result.flags = vm_flags(vm->global);
  result.longstring = new (block) long_string{length, bytes};
  string = result;
  return true;
}

namespace op {

bool string() {
  if (!check_length_operand()) return false;
  ps_object& top = operand(0);
  if (top.integer > kLongestString) return raise_error(PsError::limitcheck);
  // The length is passed by value before `top`, its own slot, is written with the new string.
  return make_string(static_cast<size_t>(top.integer), top);
}

bool longstring() {
  if (!check_length_operand()) return false;
  return make_long_string(static_cast<uint32_t>(operand(0).integer), operand(0));
}

bool anchorsearch() {
  if (!check_search_operands()) return false;
  // A copy, because the slot of this operand is overwritten below.
  ps_object string = operand(1);
  std::string_view text = string_text(string);
  std::string_view seek = string_text(operand(0));
  // An empty string matches nothing, not even an empty one.
  if (text.empty() || !text.starts_with(seek)) {
    // Without a match the string stays and only the sought text is replaced, by false.
    operand(0) = ps_boolean(false);
    return true;
  }
  ps_object match = substring(string, 0, seek.size());
  ps_object post = substring(string, seek.size(), text.size() - seek.size());
  // After this push the sought text is at 1 and the searched string at 2. Searching (abcde) for
  // (ab) thus leaves (cde) (ab) true, with true on top.
  if (!push_boolean(true)) return false;
  operand(1) = match;
  operand(2) = post;
  return true;
}

bool search() {
  if (!check_search_operands()) return false;
  ps_object string = operand(1);
  std::string_view text = string_text(string);
  std::string_view seek = string_text(operand(0));
  // The test for an empty text is needed because `find` would report an empty sought string at
  // position 0.
  size_t found = text.empty() ? std::string_view::npos : text.find(seek);
  if (found == std::string_view::npos) {
    operand(0) = ps_boolean(false);
    return true;
  }
  // For (abcabc) and (ca), `found` is 2 and `after` is 4, so the parts are (ab), (ca) and (bc).
  size_t after = found + seek.size();
  ps_object pre = substring(string, 0, found);
  ps_object match = substring(string, found, seek.size());
  ps_object post = substring(string, after, text.size() - after);
  // Two pushes move the sought text to 2 and the searched string to 3. From the bottom the result
  // is post, match, pre and true.
  if (!push_operand(pre) || !push_boolean(true)) return false;
  operand(2) = match;
  operand(3) = post;
  return true;
}

}  // namespace op
}  // namespace rip
