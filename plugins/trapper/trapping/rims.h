// Rims: what a shape shows beside a later one that shares its outline, such as a mountain beside
// its cap of snow. The two needn't have the same pixels, and a trap would be many times as wide.
#pragma once

#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/trapping/open_edge.h"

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

// What shows for hardly more than a pixel between parts of a shape, as does the inside of a letter
// that its contour has all but closed: a trap round that would be all that one sees. Hatching and
// double rules have gaps as narrow, of which some are a pixel wider than others, so those all have
// traps.
class VeCracks {
 public:
  VeCracks(const PathRef& edge, const VeArea& area);

  // The edge without them.
  PathRef rest() { return cracks_->empty() ? edge_ : open_.rest(kLongest); }
  const PathRef& cracks() const { return cracks_; }

  // Outlines are rounded to a pixel, and it is 1/40 mm more.
  static double width() { return rip_pixel() + 0.3; }

 private:
  static constexpr double kLongest = 60;  // 5 mm, if it has two ends

  PathRef edge_, cracks_;
  VeEdge open_;
};

}  // namespace rip::plugin::trapper
