// What spot colours that other inks stand for have put into a band.
//
// On the press they have plates of their own, and what overprints leaves these whole. Here it takes
// the place of the other inks first. Then a second painter, which follows the objects but paints
// only such colours and what covers them, tells what has to come back.
#pragma once

#include <vector>

#include "core/render/band_painter.h"

namespace rip {

class SpotGround final : public BlockSink {
 public:
  explicit SpotGround(BandPainter& owner);

  void start_band(const dl_node* objects, int32_t band);
  // Paints up to that object, or the last one. False when it is told to stop, or lacks memory or
  // samples.
  [[nodiscard]] bool follow(const dl_node* next);
  // Around all that it has painted.
  const pixel_box& box() const { return painter_.spot_box_; }
  // Adds it to the owner's band.
  void block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) override;

  BandPainter& painter() { return painter_; }

 private:
  BandPainter& owner_;
  BandPainter painter_;
  std::vector<uint8_t> raster_;
  int32_t band_ = 0;
  const dl_node* next_ = nullptr;  // it has painted all before
  bool begun_ = false;
};

}  // namespace rip
