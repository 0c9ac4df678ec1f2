// What definefont checks and completes in fonts that are made of fonts, and in CIDFonts.
#pragma once

#include "core/interp/object.h"

namespace rip {

// Both answer false after raising the error.
[[nodiscard]] bool composite_font_validate(const ps_object& font);
[[nodiscard]] bool cidfont_validate(const ps_object& font);

}  // namespace rip
