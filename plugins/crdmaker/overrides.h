// The operator's corrections. Each bends an axis of L*a*b*: its middle moves, its ends stay. Those
// of hue fade towards black and white, so that paper stays bare.
#pragma once

#include "plugins/crdmaker/colour.h"

namespace rip::plugin::crdmaker {

// What a table covers.
constexpr Lab kLowestLab = {0, -128, -128}, kHighestLab = {100, 127, 127};

class Overrides {
 public:
  // `white` is the lightness of the colours that are printed as bare paper.
  Overrides(const Lab& middle, const Lab& shift, double white);

  Lab apply(const Lab& colour) const;
  Lab undo(const Lab& colour) const;

 private:
  double share_at(double lightness) const;

  double white_;
  double bends_[3] = {};  // of the parabola through both ends of an axis
};

}  // namespace rip::plugin::crdmaker
