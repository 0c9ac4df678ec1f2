// The plates of a page as rasters of their own: for each pixel how much ink every plate has there.
//
// Objects that have colours of their own, as of pictures that the job has left as they were, lie
// between. What is painted below and above such a one are two layers.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "core/render/band_painter.h"
#include "core/separation/recombination/joined_objects.h"

namespace rip {

class PlateRasters {
 public:
  // Of a plate that has nothing there; all ink that it can have is the value below.
  static constexpr uint8_t kUntouched = 255;
  static constexpr int32_t kLines = 128;  // of a band

  PlateRasters(std::span<const joined_object> objects, size_t plates);
  [[nodiscard]] bool allocate();  // false after VMerror

  const BandRaster& raster() const { return raster_; }
  size_t layers() const { return layers_; }

  // Calls `each` with every layer that paints in the band, and where it does, until it answers
  // false. Plates that have nothing in a pixel of it show what they have below, but for pixels
  // where none has anything.
  [[nodiscard]] bool for_layers(
      int32_t band, const std::function<bool(size_t layer, const pixel_box& area)>& each);

  // While a layer is shown. The pixels of a row lie behind each other, and the plates so far apart.
  const uint8_t* row(int32_t y) const {
    return planes_.get() + size_t(y % kLines) * size_t(raster_.bytes_per_row);
  }
  size_t plane_bytes() const { return raster_.plane_bytes(); }

 private:
  void sort_into_bands();
  bool paint(std::span<const uint32_t> objects, int32_t colorant, const dl_color_cursor& ground,
             uint8_t* plane);
  bool paint_plates(std::span<const uint32_t> objects);
  pixel_box area_of(std::span<const uint32_t> objects) const;
  template <typename Each>
  void for_pixels(const pixel_box& area, Each&& each);
  void show_below(const pixel_box& area);
  bool cover(std::span<const uint32_t> objects);

  const std::span<const joined_object> objects_;
  const size_t plates_;
  const BandRaster raster_;
  BandPainter painter_;
  int32_t band_ = 0;
  size_t layers_ = 1;
  std::vector<std::vector<uint32_t>> in_bands_;  // numbers of objects
  std::vector<uint32_t> layer_of_;               // for each object
  std::vector<dl_node> nodes_;
  PoolArray<uint8_t> planes_;
  PoolArray<uint8_t> below_;  // the same of the layers before, where there can be several
};

}  // namespace rip
