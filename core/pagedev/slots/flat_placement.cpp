// Placing a raster along one axis.
#include "core/pagedev/slots/flat_placement.h"

#include <algorithm>
#include <cmath>

#include "framework/integers.h"

namespace rip {
namespace {

// Works out how a raster lies in a window along one axis, and turns points into pixels.
// place_on_axis chooses the space on both sides by position and policy, and clip_on_axis fits it
// all to the window. An end position is handled as a start seen from the other end, then reversed.
int64_t not_negative(int64_t value) {
  return std::max<int64_t>(value, 0);
}

// Space before the image comes first, then the image, then what is left. With before -10, image
// 100, after 5 and window 80, 10 are cut in front, 80 shown, 10 cut behind, and no gap remains.
axis_placement clip_on_axis(int64_t before, int64_t image, int64_t after, int64_t window) {
  axis_placement placed;
  placed.gap_before = not_negative(std::min(before, window));
  placed.cut_before = not_negative(-before);
  const int64_t left_of_image = image - not_negative(-after) - placed.cut_before;
  placed.shown = not_negative(std::min(window - placed.gap_before, left_of_image));
  placed.cut_after = not_negative(image - placed.shown - placed.cut_before);
  placed.gap_after = not_negative(std::min(window - placed.gap_before - placed.shown, after));
  return placed;
}

}  // namespace

axis_placement place_on_axis(const AxisExtents& extents, MarginPolicy policy,
                             AxisPosition position) {
  const int64_t spare = extents.window - extents.image;
  int64_t near = extents.margin_before, far = extents.margin_after;
  if (position == AxisPosition::end) std::swap(near, far);
  if (position == AxisPosition::centre || policy == MarginPolicy::ignore) {
    // A negative spare cuts the image: 100 in a window of 60 gives -20 on each side. Of an odd
    // spare, the far side gets the extra pixel.
    near = position == AxisPosition::centre ? spare / 2 : 0;
    far = spare - near;
  }
  axis_placement placed = clip_on_axis(near, extents.image, far, extents.window);
  // This comes before the reversal, so for an end position it is the left or top gap that goes.
  if (policy != MarginPolicy::use_all) placed.gap_after = 0;
  if (policy == MarginPolicy::ignore ||
      (policy == MarginPolicy::use_positioning && position == AxisPosition::centre)) {
    placed.gap_before = 0;
  }
  return position == AxisPosition::end ? placed.reversed() : placed;
}

// Halves go up, also below 0: at 300 dpi, 9 points are 37.5 and give 38, and -9 points give -37.
int64_t pixels_of(double points, double resolution) {
  return integer_from_double<int32_t>(std::floor(points * resolution / 72 + 0.5));
}

}  // namespace rip
