// Device space in whole pixels.
#pragma once

#include <algorithm>
#include <cstdint>

namespace rip {

// Whole pixels, ends included.
struct pixel_box {
  int32_t x1;
  int32_t y1;
  int32_t x2;
  int32_t y2;

  bool operator==(const pixel_box&) const = default;
};

// False when they have no pixel in common. `both` may be either of them.
inline bool intersect(const pixel_box& a, const pixel_box& b, pixel_box& both) {
  both = {std::max(a.x1, b.x1), std::max(a.y1, b.y1), std::min(a.x2, b.x2), std::min(a.y2, b.y2)};
  return both.x1 <= both.x2 && both.y1 <= both.y2;
}

// The box around both. With kNoPixels that is the other one.
constexpr pixel_box kNoPixels = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
inline pixel_box unite(const pixel_box& a, const pixel_box& b) {
  return {std::min(a.x1, b.x1), std::min(a.y1, b.y1), std::max(a.x2, b.x2), std::max(a.y2, b.y2)};
}

// A pixel is touched by whatever comes this near to it.
constexpr double kPixelSlack = 1.0 / 16384;
// The pixel of a device coordinate; out of reach of every raster it stays at about 2^30.
int32_t device_pixel(double v);

}  // namespace rip
