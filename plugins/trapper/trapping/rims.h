// Rims: what a shape shows beside a later one that shares its outline, such as a mountain beside
// its cap of snow. The two needn't have the same pixels, and a trap would be many times as wide.
#pragma once

#include "plugins/trapper/primitives/prim_path.h"

namespace rip::plugin::trapper {

// In pixels. Tips and corners are as thin, but short.
constexpr double kRim = 1.5, kShortestRim = 8;

// On coarse pages a rule may be as thin.
inline bool veMayHaveRims() {
  constexpr double kFine = 1.9;  // about 600 dpi
  return ve().scale >= kFine;
}

// Whether what `below` shows for so little beside `above` is a rim. A contour, such as that of
// outlined lettering, goes nearly all round.
bool veHasRim(VePrim& below, VePrim& above, VeVp& viewport);

// What shows for so little between parts of one shape, in pixels, as does the inside of a letter
// that its contour has all but closed. A trap round it would be all that one sees.
inline double veSlit() {
  return 1 + 0.3 * ve().scale;  // outlines are rounded to a pixel, and 1/40 mm
}

}  // namespace rip::plugin::trapper
