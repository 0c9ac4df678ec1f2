// The bands of one plate, and how each is painted from the display list. Once its screens are
// prepared it is constant, so any number of painters may work from it.
#pragma once

#include <span>
#include <vector>

#include "core/pagedev/output/plates.h"
#include "core/render/band_painter.h"

namespace rip {

// Bands are counted in the order in which they leave: a frame of each colorant after the other.
class PlateBands {
 public:
  PlateBands(const PagePlates& plates, const Plate& plate);

  const Plate& plate() const { return plate_; }
  uint64_t serial() const { return serial_; }  // no other ever had it
  int32_t count() const;
  size_t bytes(int32_t position) const;
  // Its bands hold what an earlier render has left when they come to be painted.
  bool paints_over() const { return paints_over_; }
  bool needs_scratch() const { return plate_.sheet; }

  // When it is the plate's turn. False after an error.
  [[nodiscard]] bool prepare_screens();
  // Before that, if there is memory to spare.
  bool prepare_screens_ahead();
  const PageScreens* screens() const { return raster_.one_bit ? &screens_ : nullptr; }

  enum class Painted { failed, marked, zeros };
  // With a painter that has been given the screens. `data` may stay as it is for a band of zeros,
  // unless `always`. `scratch` is room for a plane.
  Painted paint(BandPainter& painter, int32_t position, std::span<uint8_t> data, uint8_t* scratch,
                bool always) const;

 private:
  std::vector<int32_t> screened_colorants() const;
  bool add_to_sheet(BandPainter& painter, size_t colorant, int32_t band, std::span<uint8_t> data,
                    uint8_t* scratch) const;

  const Plate& plate_;
  const BandRaster raster_;
  const uint64_t serial_;
  const bool paints_over_;
  std::vector<ColorantPlane> planes_;
  size_t planes_at_once_ = 1;
  PageScreens screens_;
};

}  // namespace rip
