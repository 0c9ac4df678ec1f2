// How wide the colour of a stroke is on the finished page. A fill hides half of a contour, and a
// stroke in the colour of its fill or its ground is no line at all.
#pragma once

#include "plugins/trapper/primitives/viewport.h"

namespace rip::plugin::trapper {

// Exact for a plain line. What is wider than `enough` counts as endless.
const VeSeenWidth& veSeeWidth(VePrim& stroke, double enough, VeVp& viewport);

}  // namespace rip::plugin::trapper
