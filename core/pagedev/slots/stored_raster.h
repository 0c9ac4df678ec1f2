// A finished page, read row by row from its page buffer.
#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include "core/pagedev/output/page_file.h"
#include "core/pagedev/slots/row_kernels.h"
#include "memory/mm.h"

namespace rip {

// How a page's pixels lie in its bands. A plane is what has rows of its own: a channel, or all
// channels where they lie side by side in each pixel.
struct RasterGeometry {
  int64_t width = 0;
  int64_t height = 0;
  int64_t band_height = 0;
  size_t row_words = 0;
  PixelFormat format;
  int32_t interleaving = 1;  // 1 for any single channel
  int32_t planes_per_band = 1;
  int32_t frames = 1;  // runs of bands, one after the other
  double x_resolution = 0;
  double y_resolution = 0;
  bool light = false;  // paper has all bits set

  bool operator==(const RasterGeometry&) const = default;
  int32_t planes() const { return planes_per_band * frames; }
  int64_t bands() const { return (height + band_height - 1) / band_height; }  // of a frame
  int64_t rows_in(int64_t band) const { return std::min(band_height, height - band * band_height); }
  size_t words_in(int64_t band) const {
    return row_words * size_t(rows_in(band)) * size_t(planes_per_band);
  }
};

// False for numbers that contradict each other, or that no page has.
[[nodiscard]] bool raster_geometry_from_header(const PageHeader& page, RasterGeometry& geometry);

// Null, with VMerror pending, when there is no memory.
inline PoolArray<uint32_t> raster_words(size_t count) {
  return pool_array<uint32_t>(mm_pool_temp, count + 1);
}
inline std::span<uint8_t> bytes_of(uint32_t* words, size_t count) {
  return {reinterpret_cast<uint8_t*>(words), count * sizeof *words};
}

class StoredRaster {
 public:
  // Each false answer is the file's failure: no error is raised.
  [[nodiscard]] bool open(device_entry* device, const std::string& name);
  [[nodiscard]] bool read_description();

  const PageDescription& page() const { return page_; }
  const RasterGeometry& geometry() const { return geometry_; }

  // It stays until another band of the plane's frame is asked for. Null with the error pending.
  const uint32_t* row(int32_t plane, int64_t y);
  void release(int32_t plane) { strips_[size_t(plane / geometry_.planes_per_band)] = {}; }

 private:
  struct slot_strip {
    PoolArray<uint32_t> words;
    int64_t band = -1;
  };
  bool strip_fetch_band(slot_strip& strip, int32_t frame, int64_t band);

  PageFile file_;
  PageDescription page_;
  RasterGeometry geometry_;
  std::vector<slot_strip> strips_;  // one for each frame
};

}  // namespace rip
