// Where a trap runs: the edge that has the upper primitive of a pair on one side and the lower on
// the other, as far as both show.
#pragma once

#include "plugins/trapper/trapping/decision.h"
#include "plugins/trapper/trapping/open_edge.h"

namespace rip::plugin::trapper {

// While it lives, curves of the page are flattened far more finely than the device would.
class VeFineFlatness {
 public:
  // User space must be the page.
  VeFineFlatness()
      : flatness_(gstate().flatness,
                  0.09 * gstate().flatness / GPS_matrix_magnification(gstate().ctm)) {}

 private:
  Setting<double> flatness_;
};

// Open and closed chains on the page; empty when the two do not meet. Only what a trap of
// `line_width` needs within the viewport.
PathRef FullGetStrokeSpreadPath(const VeSpreadInfo& info, double line_width, VeVp& viewport);
// The same, worked out from the outlines on a crowded page, too.
PathRef veGetExactEdge(const VeSpreadInfo& info, double line_width, VeVp& viewport);

// The side of such an edge on which the spreader lies.
inline VeEdge::Sides veSpreaderSide(const VeSpreadInfo& info) {
  return info.spreader_is_above ? VeEdge::Sides::left : VeEdge::Sides::right;
}

// Where the lower primitive ends under the upper one, within the window.
PathRef veGetHiddenEdge(const VeSpreadInfo& info, const GPS_box& window);

}  // namespace rip::plugin::trapper
