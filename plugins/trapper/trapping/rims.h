// Rims: what a shape shows beside a later one that shares its outline, such as a mountain beside
// its cap of snow. The two needn't have the same pixels, and a trap would be many times as wide.
// Likewise the cracks between the parts of a contour.
#pragma once

#include <cmath>
#include <numbers>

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
// tip of a star beyond the line that covers it. A wide trap would be all that one sees.
inline double veSpeck() {
  return 2 * rip_pixel();
}
constexpr double kWideTrap = 2;  // 0.48 pt

// Whether their colours are as near as two steps of a blend, whose copies cover each other.
bool veAreNextTo(const VePrim& one, const VePrim& other);

// Whether it is such a speck, and none of many as in a net: `shows(way)` tells of the shape, or of
// one that is next to it in a blend, at that place beside it, and `reaches(way)` of the shape, also
// where others cover it.
template <typename Shows, typename Reaches>
bool veIsLoneSpeck(Shows shows, Reaches reaches) {
  constexpr int kLone = 8;  // pixels, of which none is left out
  bool goes_on = false;
  for (int pixels = 2; pixels <= kLone; pixels++) {
    const int places = 7 * pixels;
    for (int i = 0; i < places; i++) {
      const double angle = 2 * std::numbers::pi * i / places;
      const GPS_point way = GPS_point{std::cos(angle), std::sin(angle)} * (pixels * rip_pixel());
      if (shows(way)) return false;
      goes_on = goes_on || (pixels == 2 && reaches(way));
    }
    if (!goes_on) return false;
  }
  return true;
}

}  // namespace rip::plugin::trapper
