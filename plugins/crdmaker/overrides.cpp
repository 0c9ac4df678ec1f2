// Manual corrections as parabolas.
#include "plugins/crdmaker/overrides.h"

#include <algorithm>

namespace rip::plugin::crdmaker {

Overrides::Overrides(const Lab& middle, const Lab& shift) {
  for (int axis = 0; axis < 3; ++axis) {
    const double low = kLowestLab[axis], high = kHighestLab[axis], pivot = middle[axis];
    if (std::abs(shift[axis]) <= kTiny || pivot <= low || pivot >= high) continue;
    const double c2 = shift[axis] / ((pivot - low) * (pivot - high));
    curves_[axis] = {c2 * low * high, 1 - c2 * (low + high), c2};
  }
}

double Overrides::apply(int axis, double x) const {
  const auto [c0, c1, c2] = curves_[axis];
  return (c2 * x + c1) * x + c0;
}

double Overrides::undo(int axis, double y) const {
  const auto [c0, c1, c2] = curves_[axis];
  const double low = kLowestLab[axis], high = kHighestLab[axis];
  const bool at_an_end = axis == 0 && (std::abs(y - low) <= kTiny || std::abs(y - high) <= kTiny);
  if (c2 == 0 || at_an_end) return y;
  const double root = std::sqrt(std::max(c1 * c1 - 4 * c2 * (c0 - y), 0.0));
  const double x = (root - c1) / (2 * c2);
  return x >= low && x <= high ? x : (-root - c1) / (2 * c2);
}

Lab Overrides::apply(const Lab& colour) const {
  return {apply(0, colour.l), apply(1, colour.a), apply(2, colour.b)};
}

Lab Overrides::undo(const Lab& colour) const {
  return {undo(0, colour.l), undo(1, colour.a), undo(2, colour.b)};
}

}  // namespace rip::plugin::crdmaker
