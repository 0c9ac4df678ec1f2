// Sampled images in the current colour space.
#pragma once

#include <array>
#include <functional>
#include <span>

#include "plugins/trapper/graphics/device.h"

namespace rip::plugin::trapper {

struct GPS_image {
  struct Decode {
    double min = 0;
    double max = 1;

    bool operator==(const Decode&) const = default;
  };

  // 1: sampled. 0: the same, but offered to `kind0_image` first. -1 to -6: for `special_image`.
  int32_t kind = 1;
  int32_t width = 0;
  int32_t height = 0;
  int32_t bytes_per_row = 0;
  int32_t bits_per_component = 8;
  bool multiple_sources = false;  // a buffer for each component
  GPS_matrix matrix;              // from user space to the image's
  std::array<const uint8_t*, 4> data = {};
  std::array<Decode, 4> decode;
  // Fills a buffer for each source, when there is no `data`.
  std::function<void(size_t size, std::span<uint8_t* const> buffers)> data_source;
  // For a device that takes the image whole: moves on in the samples and tells by how many bytes.
  std::function<size_t()> data_procedure;
};

inline int component_count(ColourSpace space) {
  return space == ColourSpace::cmyk ? 4 : 1;
}
// Whether samples go to the device as they are.
bool GPS_image_is_plain(const GPS_image& image, ColourSpace space);

int GPSimage(const GPS_image& image);

}  // namespace rip::plugin::trapper
