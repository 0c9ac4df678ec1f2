// A raster in a window, one axis at a time: what is shown of it, what is cut off, and what stays
// blank beside it. All in pixels.
#pragma once

#include <cstdint>

namespace rip {

enum class AxisPosition { start = 1, centre = 2, end = 3 };  // the start is left or top
enum class MarginPolicy { use_all = 1, ignore = 2, use_positioning = 5 };

struct AxisExtents {
  int64_t image;
  int64_t window;
  int64_t margin_before;  // one below 0 cuts the image
  int64_t margin_after;
};

struct axis_placement {
  int64_t gap_before = 0;
  int64_t gap_after = 0;
  int64_t cut_before = 0;
  int64_t cut_after = 0;
  int64_t shown = 0;

  int64_t extent() const { return gap_before + shown + gap_after; }
  // As seen from the other end.
  axis_placement reversed() const { return {gap_after, gap_before, cut_after, cut_before, shown}; }
  bool operator==(const axis_placement&) const = default;
};

axis_placement place_on_axis(const AxisExtents& extents, MarginPolicy policy,
                             AxisPosition position);

// To the nearest; what no sheet is large enough for stays so without overflowing.
int64_t pixels_of(double points, double resolution);

}  // namespace rip
