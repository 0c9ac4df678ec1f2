// What may be run in place of something of the system's.
#include "core/interp/access.h"

#include "core/interp/errors.h"

namespace rip {

bool check_runnable(const ps_object& value) {
  switch (value.type()) {
    case PsType::null:
      return true;
    case PsType::operator_:
    case PsType::name:
      return value.executable() || raise_error(PsError::invalidaccess);
    case PsType::string:
    case PsType::array:
    case PsType::packed_array:
      return may_run(value) || raise_error(PsError::invalidaccess);
    default:
      return raise_error(PsError::typecheck);
  }
}

}  // namespace rip
