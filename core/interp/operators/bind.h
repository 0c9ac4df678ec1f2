// Exchanging names for the operators that they denote now.
#pragma once

#include "core/interp/object.h"

namespace rip {

// `bind` for a procedure that lies elsewhere than on the operand stack.
[[nodiscard]] bool bind_procedure(ps_object& procedure);

}  // namespace rip
