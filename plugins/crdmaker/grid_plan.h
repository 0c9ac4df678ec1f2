// Where the grid points of a table lie. A planned grid spends them within the gamut, and has lines
// through paper and yellow: there the gamut is a thin edge, which an even grid would cut off.
#pragma once

#include <array>
#include <vector>

#include "plugins/crdmaker/overrides.h"
#include "plugins/crdmaker/transform.h"

namespace rip::plugin::crdmaker {

struct AxisSegment {
  double start, end;
  int steps;
};
using GridAxis = std::vector<AxisSegment>;
using Grid = std::array<GridAxis, 3>;  // L*, a* and b*

struct Landmarks {
  Lab black, white, least_a, most_a, least_b, most_b, yellow;
  Lab ramp_least_a, ramp_most_a;  // among the tints of yellow
};

// The colours that are rendered as those of the device. Refuses a gamut that no printer has.
Landmarks find_landmarks(const crd_transform& transform, const Overrides& overrides);

Grid even_grid(const std::array<int, 3>& sizes);
// An axis stays even when it has few points, or when the landmarks are not in their usual order.
Grid planned_grid(const std::array<int, 3>& sizes, const Landmarks& marks);

std::vector<double> axis_values(const GridAxis& axis);

}  // namespace rip::plugin::crdmaker
