// `superexec`: runs an object with every access check waived.
#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/execution_stack.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

bool runs(const ps_object& object) {
  switch (object.type()) {
    case PsType::operator_:
    case PsType::name:
    case PsType::null:
    case PsType::string:
    case PsType::file:
    case PsType::array:
    case PsType::packed_array:
      return object.executable();
    default:
      return false;
  }
}

}  // namespace

namespace op {

bool superexec() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  ps_object object = operand(0);
  if (!runs(object)) return true;
  if (object.is_composite() && !may_execute(object)) {
    return raise_error(PsError::invalidaccess);
  }
  if (object.is(PsType::file) && !object.file->is_input()) return raise_error(PsError::ioerror);
  pop_operands(1);
  if (object.is(PsType::null)) return true;
  // From here on unwinding the execution stack ends it, also when the next push overflows.
  if (!push_continuation(sys::xsuperexec, kSuperexec)) return false;
  ++superexec_active;
  return push_execution(object);
}

bool xsuperexec() {
  pop_object(execution_stack);
  --superexec_active;
  return true;
}

// Once ran programs in an encoding of their own; there are none left.
bool cexec() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  pop_operands(1);
  return true;
}

}  // namespace op
}  // namespace rip
