// Blends across plates. Each plate may cut one into steps of its own, or paint it as one fill.
// Their members then lie in the order in which they begin, so each is on top up to the next, and
// there the other plates have the ink of their latest member.
#pragma once

#include "core/dl/vignettes/vignette_object.h"

namespace rip {

struct joined_blend {
  static constexpr double kSamePlace = 0.01;  // pixels

  vignette_record record;  // of the plate that had it first
  pixel_box bounds;        // of that plate's members

  // Along the way that the blend goes. Empty for a shape that is not known.
  struct Extent {
    double from, to;
  };
  Extent extent_of(const dl_shape_description& shape) const;
};

// A blend without steps.
vignette_record record_of_fill(const dl_shape_description& shape);

// They cover the same area and go the same way.
bool dl_vignette_match_outlines(const vignette_record& a, const vignette_record& b, ps_point width);

}  // namespace rip
