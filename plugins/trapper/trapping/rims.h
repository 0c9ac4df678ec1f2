// Rims: what a shape shows beside a later one that shares its outline, such as a mountain beside
// its cap of snow. The two needn't have the same pixels, and a trap would be many times as wide.
#pragma once

#include "plugins/trapper/primitives/prim_path.h"

namespace rip::plugin::trapper {

// In pixels. Tips and corners are as thin, but short.
constexpr double kRim = 1.5, kShortestRim = 8;

// Whether what `below` shows for so little beside `above` is a rim. A contour, such as that of
// outlined lettering, goes nearly all round.
bool veHasRim(VePrim& below, VePrim& above, VeVp& viewport);

}  // namespace rip::plugin::trapper
