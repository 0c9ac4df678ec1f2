// Veils: what overprints the lower of a pair and has less of one of its inks, such as a panel of
// black and a little magenta on a brown ground. The brown's magenta doesn't show there, and its
// traps on what lies on the panel must not bring it back.
#pragma once

#include "plugins/trapper/trapping/decision.h"

namespace rip::plugin::trapper {

// Strokes a trap of the pair in `ve().spread_colour`, under veils with no more of an ink than shows
// there. Takes user space for the page.
void veStrokeBesideVeils(const VeSpreadInfo& pair, const PathRef& edge, double line_width,
                         VeVp& viewport);

}  // namespace rip::plugin::trapper
