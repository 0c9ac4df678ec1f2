// How wide the colour of a line is on the finished page. A fill hides half of a contour, which may
// also be a larger shape below another, or a ring. A stroke in the colour of its fill or its ground
// is no line at all.
#pragma once

#include "plugins/trapper/primitives/viewport.h"

namespace rip::plugin::trapper {

// Exact for a plain line. What is wider than `enough` counts as endless.
const VeSeenWidth& veSeeWidth(VePrim& prim, double enough, VeVp& viewport);

}  // namespace rip::plugin::trapper
