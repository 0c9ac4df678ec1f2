// Points and boxes of the plane, in any space.
#pragma once

namespace rip {

struct ps_point {
  double x;
  double y;
};

struct ps_box {
  double x1;  // lower left
  double y1;
  double x2;  // upper right
  double y2;
};

}  // namespace rip
