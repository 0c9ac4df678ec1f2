// The outlines that the plug-in gets.
//
// It traps only outlines that meet, and polygons through the centres of pixels don't: they keep a
// pixel apart where two shapes lie side by side, and up to that along a slanted edge whose ends
// were rounded differently. So every edge moves outwards to the corners of its pixels, but for a
// hair. That closes all such gaps, gives lines an area, and leaves every point in its pixel: what
// comes back paints the pixels that the shape has.
#pragma once

#include "core/geometry/points.h"
#include "core/separation/trapping/pixel_polygons.h"

namespace rip {

// Far below what the plug-in can tell from touching.
constexpr double kHair = 1.0 / (1 << 22);

struct outline_point {
  ps_point at;
  bool starts;  // another polygon
};
using Outline = GrowingArray<outline_point, 64>;

// Appends polygons that are filled by the rule, and are right within the box. What is added goes
// clockwise around its inside, so the nonzero rule unites it with other such.
[[nodiscard]] bool widen_filled(std::span<const polygon_point> polygons, FillFlags rule,
                                const pixel_box& box, Outline& outline);
// The same for those that go clockwise already.
[[nodiscard]] bool widen_clockwise(std::span<const polygon_point> polygons, Outline& outline);

}  // namespace rip
