// Setting the parameters of painting from an operand stack, which need not be the interpreter's.
// They pop their operands once the value is stored.
#pragma once

#include "core/graphics/gstate.h"
#include "core/interp/stack.h"

namespace rip {

[[nodiscard]] bool setlinewidth_core(ps_stack& stack);
[[nodiscard]] bool setlinecap_core(ps_stack& stack);
[[nodiscard]] bool setlinejoin_core(ps_stack& stack);
[[nodiscard]] bool setmiterlimit_core(ps_stack& stack);
[[nodiscard]] bool setdash_core(ps_stack& stack, bool keep_array);
[[nodiscard]] bool setflat_core(ps_stack& stack);
[[nodiscard]] bool setsmoothness_core(ps_stack& stack);
[[nodiscard]] bool sethalftonephase_core(ps_stack& stack);

// Within the limits of the user parameters.
float smoothness_effective(const gstate_record& gstate);
// A read-only array of the dash lengths.
[[nodiscard]] bool dash_array_object(const line_params& line, ps_object& array);

}  // namespace rip
