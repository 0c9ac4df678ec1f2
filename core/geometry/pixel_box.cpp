// From device coordinates to pixels.
#include "core/geometry/pixel_box.h"

#include <cmath>

namespace rip {

int32_t device_pixel(double v) {
  constexpr double kReach = 1 << 30;
  v = std::floor(v + kPixelSlack);
  if (!(v > -kReach)) return -(1 << 30);
  return v < kReach ? static_cast<int32_t>(v) : 1 << 30;
}

}  // namespace rip
