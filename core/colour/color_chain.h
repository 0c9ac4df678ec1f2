// Turning the colours of a graphics state into device colours.
#pragma once

namespace rip {

struct gstate_record;

// Converts the current colour of the colour type and leaves it in current_dl_color.
[[nodiscard]] bool color_chain_invoke_single(gstate_record& gstate, int color_type);

}  // namespace rip
