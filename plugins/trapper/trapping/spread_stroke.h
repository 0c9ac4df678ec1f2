// The stroke that a trap is: along the edge, as wide to each side as the trap reaches.
#pragma once

#include "plugins/trapper/trapping/decision.h"

namespace rip::plugin::trapper {

// How far the trap reaches, on the page.
double GetSpreadAmount(const VeSpreadInfo& info);

// A centre-line trap has half of that on each side of the edge. Any other has all of it on the
// receiver's side, and the other half of its stroke is hidden or clipped away.
inline double veSpreadLineWidth(const VeSpreadInfo& info) {
  return GetSpreadAmount(info) * (info.centre_line ? 1 : 2);
}

// Takes user space for the page, and changes the line parameters.
void veStrokeClippedSpreadPath(const PathRef& edge, const SpreadColor& colour, double line_width);

// The program's strokes have butt ends, but a tiny ring with round joins is a disc.
void veAddRoundEnd(GPS_path& edge, GPS_point end);

// What that stroke covers, on the page.
PathRef ve_stroke_outline(const PathRef& edge, double line_width);

}  // namespace rip::plugin::trapper
