// A page output controller that keeps what it is given.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "core/devices/device.h"

namespace rip {

struct KeptPage {
  std::map<std::string, int32_t> parameters;
  std::string color_name;
  int times_opened = 0;
  std::map<int64_t, std::vector<uint8_t>> bands;

  // The rows of one plane, bands that were left out being paper.
  std::vector<uint8_t> raster(int32_t plane = 0) const;
  // One plane's bytes at a pixel of a raster with so many bytes to a pixel.
  std::vector<int> pixel(int32_t x, int32_t y, int32_t channels = 1, int32_t plane = 0) const;
  bool ink(int32_t x, int32_t y) const;  // in a one-bit raster
};

extern std::vector<KeptPage> kept_pages;
extern int deleted_separations;
// What becomes of the next calls of write_file; after them all succeed.
extern std::vector<DeviceError> refused_writes;

void mount_kept_pages();

}  // namespace rip
