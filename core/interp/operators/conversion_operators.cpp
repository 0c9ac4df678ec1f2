// The operators that convert between numbers, names and strings.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/interp/syntax/object_text.h"
#include "core/interp/syntax/scanner.h"

namespace rip {
namespace {

// The number that a string starts with. Whatever else the string holds is a typecheck.
bool scan_number(const ps_object& string, ps_object& number) {
  if (!readable(string)) return raise_error(PsError::invalidaccess);
  // Remembered so that whatever the scan pushes can be removed again, with the string back on top
  // for the caller to replace.
  int before = operand_count();
  ps_object command = current_object;  // a faulty token is not what the program is told about
  size_t position = 0;
  int32_t line = 1;
  // Only the first token is read and the position isn't looked at afterwards: `12 abc` yields 12,
  // while `abc 12` fails because its first token is a name.
  Scanned scanned = scan_string_token(string.string, string.length, position, line);
  current_object = command;
  if (scanned != Scanned::token) return raise_error(PsError::typecheck);
  number = operand(0);
  pop_operands(operand_count() - before);
  // raise_error gives false, so this is true for a number and otherwise a failure with the error
  // raised.
  return number.is_number() || raise_error(PsError::typecheck);
}

// Numbers as they are, strings as the number in them.
bool number_operand(ps_object& number) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  number = operand(0);
  if (number.is(PsType::string)) return scan_number(operand(0), number);
  return number.is_number() || raise_error(PsError::typecheck);
}

// Tests the number of operands and the type only. Access is left to the callers; cvrs checks the
// type of its radix before it.
bool writable_string_operand(int needed) {
  if (operand_count() < needed) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::string)) return raise_error(PsError::typecheck);
  return true;
}

// Puts the text into the string on top, which then takes the place of all `operands`.
bool leave_text(std::string_view text, int operands) {
  // A copy, because the slot is given up when the operands are popped.
  ps_object string = operand(0);
  if (text.size() > string.length) return raise_error(PsError::rangecheck);
  if (text.empty()) {
    // An empty result keeps no pointer to the bytes.
    string.string = nullptr;
  } else {
    // The text may come from the very string that is written to, so the two ranges can overlap.
    std::memmove(string.string, text.data(), text.size());
  }
  // The result covers just the text: `12` put into a string of ten bytes leaves a string of length
  // 2.
  string.length = static_cast<uint16_t>(text.size());
  pop_operands(operands - 1);
  operand(0) = string;
  return true;
}

// An infinity has no text that would read back.
bool raise_no_text(int operands) {
  pop_operands(operands);
  return raise_error(PsError::limitcheck);
}

// Gives the 32 bits that are written out in a radix other than 10. The integer -1 becomes
// 4294967295, and a real loses its fraction. The range is tested before the conversion, which C++
// leaves undefined for values that don't fit.
uint32_t radix_bits(const ps_object& number) {
  if (number.is(PsType::integer)) return static_cast<uint32_t>(number.integer);
  double value = number.real;
  if (value >= 2147483648.0) return 2147483647u;
  if (value <= -2147483649.0) return 0xffffffffu;
  return static_cast<uint32_t>(static_cast<int32_t>(value));
}

// Digits come out lowest first and are reversed at the end. For 255 in radix 16 the remainders are
// 15 and 15, which gives FF. The loop tests at its end so that zero still yields one digit.
std::string radix_text(uint32_t value, uint32_t radix) {
  std::string text;
  do {
    text += "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"[value % radix];
    value /= radix;
  } while (value);
  std::reverse(text.begin(), text.end());
  return text;
}

}  // namespace

namespace op {

bool cvi() {
  ps_object number;
  if (!number_operand(number)) return false;
  if (!number.is(PsType::integer)) {
    double value = number_value(number);
    // The limits allow for the fraction that the cast drops: -2147483648.5 passes and becomes
    // -2147483648, while 2147483648.0 is refused.
    if (value <= -2147483649.0 || value >= 2147483648.0) return raise_error(PsError::rangecheck);
    number = ps_integer(static_cast<int32_t>(value));
  }
  operand(0) = number;
  return true;
}

bool cvr() {
  ps_object number;
  if (!number_operand(number)) return false;
  operand(0) = number.is(PsType::integer) ? ps_real(number.integer) : number;
  return true;
}

bool cvn() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  ps_object& string = operand(0);
  if (!string.is(PsType::string)) return raise_error(PsError::typecheck);
  if (!readable(string)) return raise_error(PsError::invalidaccess);
  // The name has to be made while the string is still in its slot, which is overwritten below.
  name_record* name = cache_name(string_text(string));
  if (!name) return false;
  // Read first, since `string` refers to the slot that the name is about to replace. An executable
  // string gives an executable name.
  bool executable = string.executable();
  string = ps_name(name, executable);
  return true;
}

bool cvs() {
  if (!writable_string_operand(2)) return false;
  if (!writable(operand(0))) return raise_error(PsError::invalidaccess);
  const ps_object& object = operand(1);
  if (object.is(PsType::infinity)) return raise_no_text(2);
  if (is_any_string(object) && !readable(object)) return raise_error(PsError::invalidaccess);
  std::string scratch;
  // Objects without a text get the fallback of 15 characters, so a string of 14 bytes is a
  // rangecheck for them.
  return leave_text(object_to_text(object, scratch).value_or("--nostringval--"), 2);
}

bool cvrs() {
  if (!writable_string_operand(3)) return false;
  const ps_object& string = operand(0);
  const ps_object& radix = operand(1);
  const ps_object& number = operand(2);
  if (!radix.is(PsType::integer)) return raise_error(PsError::typecheck);
  if (!writable(string)) return raise_error(PsError::invalidaccess);
  if (string.length == 0 || radix.integer < 2 || radix.integer > 36) {
    return raise_error(PsError::rangecheck);
  }
  if (!number.is_number()) return raise_error(PsError::typecheck);
  if (number.is(PsType::infinity)) return raise_no_text(3);
  // Radix 10 keeps sign and fraction, while the others show the bits: -1 is `-1` in radix 10 but
  // FFFFFFFF in radix 16.
  if (radix.integer == 10) {
    std::string scratch;
    // Dereferencing relies on every number except the infinities, ruled out above, having a text.
    return leave_text(*object_to_text(number, scratch), 3);
  }
  return leave_text(radix_text(radix_bits(number), static_cast<uint32_t>(radix.integer)), 3);
}

}  // namespace op
}  // namespace rip
