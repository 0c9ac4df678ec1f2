// Making a screen of what a job has set, and keeping it true to the device and the parameters.
#pragma once

#include "core/halftone/halftone_state.h"

namespace rip {

// For the current graphics state; the old halftone stays after an error, and when it overrides the
// new one. `operands` leave the stack as soon as the halftone is known to be well formed.
[[nodiscard]] bool set_halftone_core(const halftone_source& source, int operands);

// The state is the current one. It gets its halftone again, ...
[[nodiscard]] bool reinstall_current_halftone(gstate_record* gstate);
// ... or only if something has changed that its screen was made from.
[[nodiscard]] bool halftone_follow_gstate(gstate_record* gstate);
// The screening parameters are others now, for all graphics states.
[[nodiscard]] bool halftone_parameters_changed();

// The current graphics state takes the halftone of the saved one with this id.
[[nodiscard]] bool halftone_take_from_gstate(uint32_t id);

}  // namespace rip
