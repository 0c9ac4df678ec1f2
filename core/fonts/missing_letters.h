// Letters that text asks of a font which lacks them. Joined documents may have several parts of a
// font under one name, of which the last is in force, and some programs lose the parts of accented
// letters.
#pragma once

#include "core/graphics/gstate_text.h"

namespace rip {

// The text goes on without it, and the monitor says so, once for each font of a job. False where
// the page setup has jobs fail that lack fonts. A CID has no name.
[[nodiscard]] bool tell_missing_letter(const gstate_text& text, const ps_object& letter);

}  // namespace rip
