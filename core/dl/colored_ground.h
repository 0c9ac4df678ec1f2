// Whether an ink that lies below something is part of a colour there, or stands alone.
#pragma once

#include "core/geometry/pixel_box.h"

namespace rip {

// Whether somewhere in the box the page has other process inks with the colorant. Nearly solid it
// is a panel, however rich, and no part of a colour. What has been rendered in parts can't be
// looked through any more, and counts as paper. False after VMerror.
[[nodiscard]] bool dl_colorant_is_in_color(int32_t colorant, const pixel_box& box, bool& is);

}  // namespace rip
