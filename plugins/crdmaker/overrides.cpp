// Manual corrections as parabolas.
#include "plugins/crdmaker/overrides.h"

#include <algorithm>

namespace rip::plugin::crdmaker {
namespace {

// Moves a colour along one parabola for each axis, and solves the same parabolas to move it back.
// The constructor turns the wanted shifts into bends, which `apply` and `undo` share. The bends of
// a* and b* are scaled by a share that depends on the lightness before its correction.
double bent(int axis, double bend, double x) {
  return x + bend * (x - kLowestLab[axis]) * (x - kHighestLab[axis]);
}

double straightened(int axis, double bend, double y) {
  const double low = kLowestLab[axis], high = kHighestLab[axis];
  const bool at_an_end = axis == 0 && (std::abs(y - low) <= kTiny || std::abs(y - high) <= kTiny);
  // A steep bend can have a second solution in range, so the ends of L* are answered outright.
  if (bend == 0 || at_an_end) return y;
  const double c0 = bend * low * high - y, c1 = 1 - bend * (low + high);
  const double root = std::sqrt(std::max(c1 * c1 - 4 * bend * c0, 0.0));
  // Written so that it holds for the slightest bend, too.
  const double x = -2 * c0 / (c1 + root);
  return x >= low && x <= high ? x : (-root - c1) / (2 * bend);
}

}  // namespace

Overrides::Overrides(const Lab& middle, const Lab& shift, double white) : white_(white) {
  for (int axis = 0; axis < 3; ++axis) {
    const double low = kLowestLab[axis], high = kHighestLab[axis], pivot = middle[axis];
    if (std::abs(shift[axis]) <= kTiny || pivot <= low || pivot >= high) continue;
    // The pivot lands on pivot + shift: for 50 and 10 on L* the bend is 10 / (50 * -50) = -0.004,
    // which takes 50 to 60 and 25 to 32.5.
    bends_[axis] = shift[axis] / ((pivot - low) * (pivot - high));
  }
}

// How much of the corrections of hue a colour gets.
double Overrides::share_at(double lightness) const {
  const double place = lightness / white_;
  return std::max(4 * place * (1 - place), 0.0);
}

Lab Overrides::apply(const Lab& colour) const {
  const double share = share_at(colour.l);
  return {bent(0, bends_[0], colour.l), bent(1, share * bends_[1], colour.a),
          bent(2, share * bends_[2], colour.b)};
}

Lab Overrides::undo(const Lab& colour) const {
  // Lightness has to come first: `apply` took the share from the uncorrected one.
  const double lightness = straightened(0, bends_[0], colour.l), share = share_at(lightness);
  return {lightness, straightened(1, share * bends_[1], colour.a),
          straightened(2, share * bends_[2], colour.b)};
}

}  // namespace rip::plugin::crdmaker
