// Whether the transfer functions in force turn light into ink, as jobs for negative film do.
#pragma once

namespace rip {

struct gstate_record;

// Runs the functions, those of the halftone too. False after an error.
[[nodiscard]] bool transfer_is_inverted(const gstate_record& gstate, bool& inverted);

}  // namespace rip
