// Where charstrings and their subroutines are: in strings, in an indexed file, or in the data of a
// CIDFont.
#pragma once

#include "core/fonts/font_bytes.h"
#include "core/graphics/gstate_text.h"

namespace rip {

// For an entry of CharStrings. False after raising the error.
[[nodiscard]] bool fetch_charstring(const gstate_text& text, const ps_object& entry,
                                    Fragment& program);
// False when the font doesn't have it.
[[nodiscard]] bool fetch_subroutine(const gstate_text& text, int32_t number, Fragment& program);

}  // namespace rip
