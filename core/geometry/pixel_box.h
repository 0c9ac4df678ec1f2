// Device space in whole pixels.
#pragma once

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

// A pixel is touched by whatever comes this near to it.
constexpr double kPixelSlack = 1.0 / 16384;
// The pixel of a device coordinate; out of reach of every raster it stays at about 2^30.
int32_t device_pixel(double v);

}  // namespace rip
