// What several areas have in common, as a path of pieces that don't overlap.
#pragma once

#include <span>

#include "core/geometry/edge_list.h"
#include "core/graphics/paths/path.h"

namespace rip {

struct region_area {
  const subpath_record* path;  // lines only
  FillRule rule;
  bool outside = false;  // what the path leaves out instead
};
// Appends what lies between the lines y1 and y2: a trapezoid for every piece, or the polygons
// around them. One area at least must be bounded.
[[nodiscard]] bool intersect_areas(std::span<const region_area> areas, double y1, double y2,
                                   bool joined, path_record& out);

}  // namespace rip
