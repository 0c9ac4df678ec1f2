// Changing the standard files, and the copy that is made of what is read from them.
#include "core/devices/device.h"
#include "core/devices/files/file_lists.h"
#include "core/devices/files/file_operands.h"
#include "core/devices/files/tee_stream.h"
#include "core/interp/operators.h"

namespace rip {

namespace {

// Replaces the standard files kept in vm and starts the copy of the standard input. Each operator
// checks its operands first and pops them last, so that an operand that is refused is still on the
// stack. The check here wants a file object with access for its direction, and raises ioerror if
// the record has the flag of the opposite one.
bool check_standard_file(const ps_object& object, uint32_t wrong_direction) {
  if (!object.is(PsType::file)) return raise_error(PsError::typecheck);
  bool allowed = wrong_direction == kFileInput ? writable(object) : readable(object);
  if (!allowed) return raise_error(PsError::invalidaccess);
  return (object.file->flags & wrong_direction) == 0 || raise_error(PsError::ioerror);
}

bool open_tee(std::string_view name, file_record* source) {
  constexpr int32_t kFlags = kOpenWrite | kOpenCreate | kOpenTruncate;
  ps_object target;
  // The target is opened for output and installed only if that worked, so a name that can't be
  // opened leaves the source's methods as they were.
  return file_open_named(name, kFlags, kFileOutput, false, false, target) &&
         install_tee_stream(source, target.file);
}

}  // namespace

namespace op {

bool setstdio() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  // The input lies below the output on the operand stack.
  const ps_object input = operand(1);
  const ps_object output = operand(0);
  if (!check_standard_file(output, kFileInput) || !check_standard_file(input, kFileOutput)) {
    return false;
  }
  // A tee follows the standard input to its new file.
  std::string tee_name;
  file_record* tee = current_tee_stream();
  if (tee && input.file != vm->standard_files[0].file) {
    // The name is put together before the tee is removed, because removing it closes the target
    // that the name is taken from.
    tee_name = "%" + std::string(tee->device ? tee->device->name : "") + "%";
    tee_name += tee->text();
    // This needs the old standard input, the tee's source, and so comes before the new one is
    // stored.
    if (!remove_tee_stream(vm->standard_files[0].file)) return false;
  }
  vm->standard_files[0] = input;
  vm->standard_files[1] = output;
  if (!tee_name.empty() && !open_tee(tee_name, input.file)) return false;
  pop_operands(2);
  return true;
}

bool setstderr() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!check_standard_file(operand(0), kFileInput)) return false;
  vm->standard_files[2] = operand(0);
  pop_operands(1);
  return true;
}

bool setteestream() {
  ps_object* name;
  if (!string_operand(name)) return false;
  file_record* source = current_standard_file(0);
  // The source may be null, when the file set as standard input is no longer live.
  if (!source || source->is_output()) return raise_error(PsError::ioerror);
  if (!open_tee(string_text(*name), source)) return false;
  pop_operands(1);
  return true;
}

}  // namespace op

}  // namespace rip
