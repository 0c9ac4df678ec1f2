// What shows at the pixels of the page, whatever lies hidden below. They are kept for one part at a
// time, for those of a large page would take gigabytes.
#pragma once

#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/trapping/trap_places.h"

namespace rip::plugin::trapper {

class PagePixels {
 public:
  // A primitive's place in the stacking order, from 1; 0 is nothing.
  using Number = uint32_t;
  // What shows at a pixel: mostly one primitive, and others through it if it overprints. 0 is none.
  using Sight = uint32_t;

  PagePixels(const VeVp& viewport, const VeTrapPlaces& places);

  const GPS_bounds& page() const { return page_; }
  // From now on this part is kept, with nothing on it yet.
  void start(const GPS_bounds& part);
  // Of this part, only what decides on its traps. False if it has none.
  bool narrow_to_traps();
  const GPS_box& part() const { return part_box_; }  // in units of the page
  bool meets(VePrim& prim) const { return !seen_box(prim).empty(); }

  // Above all that have been painted.
  void paint(VePrim& prim);
  bool has_edges() const { return !stretches_.empty(); }
  // Of all primitives by their numbers, whether they show anywhere.
  Vec<uint8_t> shown(size_t prims) const;

  // In pixels.
  Sight at(GPS_point p) const {
    if (!(p.x >= part_.xmin && p.y >= part_.ymin && p.x < part_.xmax + 1 && p.y < part_.ymax + 1)) {
      return 0;
    }
    const size_t pixel = index(int32_t(p.x), int32_t(p.y));
    const Sight all = stretches_[pixel / kStretch];
    return all != kDiffers ? all : sights_[pixel];
  }
  Number top(Sight sight) const { return layers_[sight].number; }
  Sight below(Sight sight) const { return layers_[sight].below; }
  bool has(Sight sight, Number number) const {
    while (top(sight) > number) sight = below(sight);
    return top(sight) == number;
  }

  GPS_point place_of(GPS_point p) const { return GPS_transform(to_pixels_, p); }

 private:
  struct Layer {
    Number number = 0;
    Sight below = 0;
    // What it has become under the last primitive that was painted there.
    Number covered_by = 0;
    Sight covered = 0;
  };

  // A bit for each of 64.
  struct Inks {
    uint64_t shown = 0, replaced = 0;
  };

  // Of a row's pixels, so many are looked at as one while they are alike.
  static constexpr size_t kStretch = 32;
  static constexpr Sight kDiffers = ~Sight(0);

  struct Cropper {
    PathRef path;  // null before it is met
    GPS_shape pixels;
    bool is_whole = false;  // they are those of the whole part
  };

  GPS_box seen_box(VePrim& prim) const;
  GPS_cut cut(const VeOutline& outline, const GPS_box& box) const;
  void fill(GPS_shape& into, const GPS_cut& cut, FillRule rule, const GPS_box& box) const;
  const GPS_shape& pixels_of_cropper(const VeOutline& outline, const GPS_cut& near,
                                     const GPS_box& box);
  PathRef on_pixels(const GPS_path& lines) const;
  Sight add(Number number, Sight below);
  Sight covered(Sight sight, Number number);
  void paint(const GPS_span& span, Number number, Sight alone);

  size_t index(int32_t x, int32_t y) const {
    return size_t(y - part_.ymin) * row_size_ + size_t(x - part_.xmin);
  }

  const VeTrapPlaces& places_;
  const GPS_matrix to_pixels_;
  const GPS_bounds page_;
  GPS_bounds part_;
  GPS_box part_box_;
  GPS_shape kept_;        // its pixels, unless it has them all
  size_t row_size_ = 0;   // in whole stretches
  Sight ground_ = 0;      // of all its pixels, until they differ
  Vec<Sight> stretches_;  // from then on
  Vec<Sight> sights_;     // of each pixel, where those of a stretch differ
  Vec<Layer> layers_;
  Map<const GPS_path*, Cropper> croppers_;
  Vec<Inks> inks_;  // of each primitive, as many as `replaced_` has
  // While a sight is covered.
  Vec<uint64_t> replaced_;
  Vec<Number> shown_;
};

}  // namespace rip::plugin::trapper
