// What shows at each pixel of the page, whatever lies hidden below.
#pragma once

#include "plugins/trapper/primitives/prim.h"

namespace rip::plugin::trapper {

class PagePixels {
 public:
  // A primitive's place in the stacking order, from 1; 0 is nothing.
  using Number = uint32_t;
  // What shows at a pixel: mostly one primitive, and others through it if it overprints. 0 is none.
  using Sight = uint32_t;

  explicit PagePixels(const GPS_box& page);

  // Above all that have been painted.
  void paint(VePrim& prim);
  // Of all primitives by their numbers, whether they show anywhere.
  Vec<uint8_t> shown(size_t prims) const;

  // In pixels.
  Sight at(GPS_point p) const {
    if (!(p.x >= 0 && p.y >= 0 && p.x < bounds_.xmax + 1 && p.y < bounds_.ymax + 1)) return 0;
    return sights_[size_t(p.y) * size_t(bounds_.xmax + 1) + size_t(p.x)];
  }
  Number top(Sight sight) const { return layers_[sight].number; }
  Sight below(Sight sight) const { return layers_[sight].below; }
  bool has(Sight sight, Number number) const {
    while (top(sight) > number) sight = below(sight);
    return top(sight) == number;
  }

  GPS_point place_of(GPS_point p) const { return GPS_transform(to_pixels_, p); }
  double scale() const { return scale_; }  // pixels for one unit of the page

 private:
  struct Layer {
    VePrim* prim = nullptr;
    Number number = 0;
    Sight below = 0;
    // What it has become under the last primitive that was painted there.
    Number covered_by = 0;
    Sight covered = 0;
  };

  PathRef on_pixels(const GPS_path& lines) const;
  Sight add(VePrim& prim, Sight below);
  Sight covered(Sight sight, VePrim& prim);

  const GPS_box page_;
  double scale_;
  GPS_matrix to_pixels_;
  GPS_bounds bounds_;
  Vec<Sight> sights_;  // of the pixels
  Vec<Layer> layers_;
};

}  // namespace rip::plugin::trapper
