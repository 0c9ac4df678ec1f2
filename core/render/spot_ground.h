// What spot colours that other inks stand for have put into a band.
//
// On the press they have plates of their own, and what overprints leaves these whole. Here it takes
// the place of the other inks first. Then a second painter, which follows the objects but paints
// only such colours and what covers them, tells what has to come back. That waits until something
// else is painted there: a blend overprints the same place hundreds of times.
#pragma once

#include <vector>

#include "core/render/band_painter.h"

namespace rip {

class SpotGround final : public BlockSink {
 public:
  explicit SpotGround(BandPainter& owner);

  void start_band(const dl_node* objects, int32_t band);
  // The object, or a member of the owner's present one, overprints within the area.
  void overprinted(const dl_object& object, const pixel_box& area);
  // Around all that has, since it was settled.
  const pixel_box& area() const { return area_; }
  // With the object that comes next, or none at the band's end. False when it is told to stop, or
  // lacks memory or samples.
  [[nodiscard]] bool settle(const dl_node* next);

  BandPainter& painter() { return painter_; }

 private:
  static constexpr size_t kMostShapes = 4;

  bool follow(const dl_node* next);
  bool bring_back_in(const dl_object& object);
  void block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) override;

  BandPainter& owner_;
  BandPainter painter_;
  std::vector<uint8_t> raster_;
  int32_t band_ = 0;
  const dl_node* next_ = nullptr;  // it has painted all before
  bool begun_ = false;
  bool is_whole_ = true;  // nobody knows the spot colours of a part that has been painted before
  pixel_box area_ = kNoPixels;
  std::vector<const dl_object*> shapes_;  // what has overprinted there, unless it is more
};

}  // namespace rip
