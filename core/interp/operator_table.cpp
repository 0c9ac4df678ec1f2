// The table that binds the built-in functions to the first system names.
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {

operator_entry operator_table[kOperatorCount] = {
#define OPERATOR(function) {op::function, &system_names[sys::function]},
#define CONTINUATION(function, public_name) {op::function, &system_names[sys::public_name]},
#define NO_OPERATOR() {nullptr, nullptr},
#include "core/interp/operators.def"
#undef OPERATOR
#undef CONTINUATION
#undef NO_OPERATOR
};

// The boot files bind the operators with it.
bool op::m_op() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  int32_t number = operand(0).integer;
  if (number < 0 || number >= kOperatorCount || !operator_is_built(number)) {
    return raise_error(PsError::rangecheck);
  }
  operand(0) = ps_operator(number);
  return true;
}

}  // namespace rip
