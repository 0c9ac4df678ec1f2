// Edit paths: a path as contours of points with handles, the second form of a primitive's geometry.
#pragma once

#include "plugins/trapper/graphics/path.h"

namespace rip::plugin::trapper {

struct VeTripPoint {
  GPS_point location;
  // The control points of the curves that end and begin here; the location where there is none.
  GPS_point in_handle;
  GPS_point out_handle;

  bool has_in_handle() const { return in_handle != location; }
  bool has_out_handle() const { return out_handle != location; }
  // Both handles, in line with the location.
  bool is_smooth() const;
};

struct VeContour {
  Vec<VeTripPoint> points;
  bool closed = false;
};

using VeEditPath = Vec<VeContour>;

// From the current path, in user space. Subpaths that are only a point give no contour.
VeEditPath veMakeEditPathDataFromGPSPath();

// Appends to the current path.
void veDrawContour(const VeContour& contour);

}  // namespace rip::plugin::trapper
