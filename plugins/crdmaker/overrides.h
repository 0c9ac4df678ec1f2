// The operator's corrections. Each bends an axis of L*a*b*: its middle moves, its ends stay.
#pragma once

#include "plugins/crdmaker/colour.h"

namespace rip::plugin::crdmaker {

// What a table covers.
constexpr Lab kLowestLab = {0, -128, -128}, kHighestLab = {100, 127, 127};

class Overrides {
 public:
  Overrides(const Lab& middle, const Lab& shift);

  Lab apply(const Lab& colour) const;
  Lab undo(const Lab& colour) const;

 private:
  struct Parabola {
    double c0 = 0, c1 = 1, c2 = 0;
  };
  double apply(int axis, double x) const;
  double undo(int axis, double y) const;

  Parabola curves_[3];
};

}  // namespace rip::plugin::crdmaker
