// Where a colour shows only as a narrow band beside another, as contours do however they were
// drawn, traps from both sides would cover it.
#pragma once

#include "plugins/trapper/trapping/decision.h"

namespace rip::plugin::trapper {

// How wide the primitive shows along most of its outline if it is such a contour, or HUGE_VAL.
double veContourWidth(VePrim& prim, VeVp& viewport);

// The parts of a trap's edge, by the width of its stroke there.
Map<double, PathRef> veDivideByBands(const VeSpreadInfo& info, const PathRef& edge,
                                     double line_width, VeVp& viewport);

}  // namespace rip::plugin::trapper
