// Rendering a whole page: every separation, band by band, and its delivery.
#pragma once

#include "core/render/plates.h"

namespace rip {

// Renders one copy. With `partial` the page is not complete: more will be painted over what this
// leaves in the page buffer.
[[nodiscard]] bool render_page(const PagePlates& plates, bool partial);

// The highest separation rendered since the page buffers were last thrown away, -1 for none.
extern int32_t last_separation;

}  // namespace rip
