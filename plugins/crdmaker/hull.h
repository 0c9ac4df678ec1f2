// A device's gamut as a closed surface: what the boundary of its lattice looks like.
#pragma once

#include <optional>
#include <vector>

#include "plugins/crdmaker/device_model.h"
#include "plugins/crdmaker/facets.h"

namespace rip::plugin::crdmaker {

struct crd_hull {
  std::vector<Facet> facets;
  BoxIndex index;
  Box box;
  // The vertices with the least and the most of L*, a* and b*.
  std::array<Lab, 3> least, most;
};

// Of the kinds that /Hull can name there is only the first.
crd_hull crd_hull_build(const crd_device_model& model, int kind);

// Where a ray first meets it, which may be its origin.
std::optional<Lab> crd_hull_cast(const crd_hull& hull, const Lab& origin, const Lab& direction);
bool crd_hull_inside(const crd_hull& hull, const Lab& colour);  // or on it
inline const Lab& crd_hull_darkest(const crd_hull& hull) {
  return hull.least[0];
}

}  // namespace rip::plugin::crdmaker
