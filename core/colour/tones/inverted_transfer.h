// Whether the transfer functions in force turn light into ink, as jobs for negative film do.
#pragma once

namespace rip {

struct gstate_record;

// Runs the functions, those of the halftone too. False after an error.
[[nodiscard]] bool transfer_is_inverted(const gstate_record& gstate, bool& inverted);
// Whether that, or the job's parameter, has put full ink where the colours have none.
[[nodiscard]] bool page_is_negative(const gstate_record& gstate, bool& negative);

}  // namespace rip
