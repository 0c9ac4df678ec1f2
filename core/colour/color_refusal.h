// Whether a program may set colours now.
#pragma once

namespace rip {

struct gstate_record;

// Not in the cell of an uncoloured pattern, nor in a character that is kept as a stencil, nor in a
// procedure that converts a colour: there it raises `undefined`.
[[nodiscard]] bool color_may_be_set(const gstate_record& gstate);
// The same question without the error.
bool colors_are_refused(const gstate_record& gstate);

}  // namespace rip
