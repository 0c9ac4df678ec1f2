// Rims: what a shape shows beside a later one that shares its outline, such as a mountain beside
// its cap of snow. The two needn't have the same pixels, and a trap would be many times as wide.
// Likewise the cracks between the parts of a contour.
#pragma once

#include "plugins/trapper/primitives/rip_queries.h"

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

// Whether it is a stroke along the outline of lettering or another shape. What shows for hardly
// more than a pixel between its parts, as does the inside of a letter that it has all but closed,
// has no trap: that would be all that one sees. Hatching and other fine gaps have theirs.
bool veIsContour(VePrim& prim, VeVp& viewport);

// Of such cracks. Outlines are rounded to a pixel, and it is 1/40 mm more.
inline double veCrack() {
  return rip_pixel() + 0.3;
}

// What a shape shows within this distance, where it goes on below others, is a speck, such as the
// tip of a star beyond the line that covers it. A trap would be all that one sees.
inline double veSpeck() {
  return 2 * rip_pixel();
}

// Whether it is such a speck, and none of many as in a net: `shows(way)` and `reaches(way)` tell of
// the shape at that place beside it, the latter also where others cover it.
template <typename Shows, typename Reaches>
bool veIsLoneSpeck(Shows shows, Reaches reaches) {
  constexpr GPS_point kAllRound[] = {{1, 0},  {0.92, 0.38},   {0.71, 0.71},   {0.38, 0.92},
                                     {0, 1},  {-0.38, 0.92},  {-0.71, 0.71},  {-0.92, 0.38},
                                     {-1, 0}, {-0.92, -0.38}, {-0.71, -0.71}, {-0.38, -0.92},
                                     {0, -1}, {0.38, -0.92},  {0.71, -0.71},  {0.92, -0.38}};
  constexpr double kLone = 4;
  for (double far = 1; far <= kLone; far += 0.5) {
    for (const GPS_point way : kAllRound) {
      if (shows(way * (far * veSpeck()))) return false;
    }
  }
  return std::ranges::any_of(kAllRound, [&](GPS_point way) { return reaches(way * veSpeck()); });
}

}  // namespace rip::plugin::trapper
