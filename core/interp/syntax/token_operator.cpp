// `token`: one step of the scanner, for programs.
#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/interp/syntax/scanner.h"

namespace rip {
namespace {

// The source is dropped, unless an overflow has cleared the stack already.
bool drop_source(int count_with_source) {
  // Takes off the source and all that was pushed above it: with 3 operands before the scan and 4
  // now, 4 - 3 + 1 = 2 go.
  if (operand_count() >= count_with_source) pop_operands(operand_count() - count_with_source + 1);
  return false;
}

bool leave_false() {
  // Overwrites the source, which must be on top, so the stack doesn't grow.
  operand(0) = ps_boolean(false);
  return true;
}

bool token_from_file() {
  const ps_object& file = operand(0);
  if (!may_execute(file)) return raise_error(PsError::invalidaccess);
  if (!file_is_live(file)) return leave_false();
  if (!file.file->is_input()) return raise_error(PsError::invalidaccess);
  // Taken before the scan, which changes the stack; drop_source needs the height with the file
  // still on it.
  int count = operand_count();
  switch (scan_token(file.file, false)) {
    case Scanned::failed:
      return drop_source(count);
    case Scanned::nothing:
      return file_close_object(file) && leave_false();
    default:
      // The token lies above the file: it moves down into the file's place, and true takes its
      // own.
      operand(1) = operand(0);
      operand(0) = ps_boolean(true);
      return true;
  }
}

bool token_from_string() {
  // A copy, because after the scan the top operand is the token, while the rest of the string is
  // still to be cut from this.
  ps_object string = operand(0);
  if (!readable(string)) return raise_error(PsError::invalidaccess);
  if (string.length == 0) return leave_false();
  int count = operand_count();
  size_t position = 0;
  int32_t line = 1;
  switch (scan_string_token(string.string, string.length, position, line)) {
    case Scanned::failed:
      return drop_source(count);
    case Scanned::nothing:
      return leave_false();
    default:
      // The unread rest replaces the string below the token, which leaves rest, token and true.
      operand(1) = substring(string, position, string.length - position);
      return push_boolean(true);
  }
}

}  // namespace

namespace op {

bool token() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (operand(0).is(PsType::file)) return token_from_file();
  if (operand(0).is(PsType::string)) return token_from_string();
  return raise_error(PsError::typecheck);
}

}  // namespace op
}  // namespace rip
