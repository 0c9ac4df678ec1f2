// The letters of a word, and the parts of a logo: shapes that are one path or picture, and have
// their traps one by one.
#pragma once

#include <span>
#include <vector>

#include "core/separation/trapping/pixel_polygons.h"

namespace rip {

constexpr size_t kMostPolygons = 1000;  // of more there are no parts

struct ApartShape {
  pixel_box box;
  bool goes_left;  // round its inside
  std::vector<polygon_point> polygons;
};

// Those of a path that lie clear of each other. `lines` counts the polygons that are as long and
// thin as letters aren't.
std::vector<ApartShape> shapes_apart(std::span<const polygon_point> all, FillFlags rule,
                                     size_t& lines);

// Of traced pixels, whose holes go the other way round. What lies within a ring is a shape of its
// own.
std::vector<ApartShape> islands_of(std::span<const polygon_point> all);

}  // namespace rip
