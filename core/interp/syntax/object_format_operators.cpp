// The operators that choose the binary encoding and write objects in it.
#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/binary_sequences.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Object and tag are on top in both operators.
bool write_operands(const ps_object& file) {
  // printobject comes here with a standard file that it hasn't tested, so the type is asked here
  // as well.
  if (!file.is(PsType::file) || !file_is_live(file) || !file.file->is_output()) {
    return raise_error(PsError::ioerror);
  }
  return write_binary_sequence(operand(1), operand(0).integer, file.file);
}

// The count is tested before the tag is touched, since operand(0) needs something on the stack.
// With object format 0 both operators are undefined, whatever the operands.
bool check_operands(int needed) {
  if (vm->object_format == 0) return raise_error(PsError::undefined);
  if (operand_count() < needed) return raise_error(PsError::stackunderflow);
  const ps_object& tag = operand(0);
  if (!tag.is(PsType::integer)) return raise_error(PsError::typecheck);
  // Tags 0 to 255 never reach raise_error; 256 gives a rangecheck.
  return (tag.integer >= 0 && tag.integer <= 255) || raise_error(PsError::rangecheck);
}

}  // namespace

namespace op {

bool setobjectformat() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& format = operand(0);
  if (!format.is(PsType::integer)) return raise_error(PsError::typecheck);
  if (format.integer < 0 || format.integer > 4) return raise_error(PsError::rangecheck);
  // Set only when all tests have passed, so a refused operand leaves the format as it was.
  vm->object_format = format.integer;
  pop_operands(1);
  return true;
}

bool currentobjectformat() {
  return push_integer(vm->object_format);
}

bool writeobject() {
  if (!check_operands(3)) return false;
  const ps_object& file = operand(2);
  if (!file.is(PsType::file)) return raise_error(PsError::typecheck);
  if (!writable(file)) return raise_error(PsError::invalidaccess);
  if (!write_operands(file)) return false;
  // Popped only after the write has succeeded; on failure this operator leaves its operands in
  // place.
  pop_operands(3);
  return true;
}

bool printobject() {
  // The file isn't an operand here, so two are needed and popped instead of three.
  if (!check_operands(2) || !write_operands(vm->standard_files[1])) return false;
  pop_operands(2);
  return true;
}

}  // namespace op
}  // namespace rip
