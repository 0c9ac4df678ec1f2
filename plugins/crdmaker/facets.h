// The triangles that a gamut's surface is made of.
#pragma once

#include <array>
#include <vector>

#include "plugins/crdmaker/box_index.h"

namespace rip::plugin::crdmaker {

struct Facet {
  Facet(const Lab& v0, const Lab& v1, const Lab& v2);

  double height_of(const Lab& point) const { return dot(normal, point) + offset; }
  // For a point in its plane.
  bool holds(const Lab& point) const;

  std::array<Lab, 3> vertices;  // the first is opposite the shortest edge
  Lab normal;                   // of length 1, or none for a facet without area
  double offset;
  std::array<int, 2> axes;  // of the plane in which it looks largest
  Box box;
};

// Covers four neighbouring patches, given in their order around. They may be twisted, folded or
// partly the same, as they are where the ink limit has moved them.
void add_quadrilateral(std::vector<Facet>& facets, const Lab& p0, const Lab& p1, const Lab& p2,
                       const Lab& p3);

}  // namespace rip::plugin::crdmaker
