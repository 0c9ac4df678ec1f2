// Trapezoids that touch, as the polygons around them.
#pragma once

#include <span>

#include "core/graphics/paths/path.h"

namespace rip {

// Level at the top and at the bottom. Neighbours above each other share a boundary exactly.
struct trapezoid {
  double top;
  double bottom;
  double top_left, top_right;
  double bottom_left, bottom_right;
};
[[nodiscard]] bool join_trapezoids(std::span<const trapezoid> pieces, path_record& out);

}  // namespace rip
