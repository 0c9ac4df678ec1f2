// The entries of a RenderTable, one after the other.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "plugins/crdmaker/grid_plan.h"

namespace rip::plugin::crdmaker {

using TableSizes = std::array<int, 3>;
using TableEntry = std::array<uint8_t, 4>;  // red, green and blue, or the four inks

// Refuses sizes that no dictionary can have.
TableSizes table_sizes(const CrdProfile& profile, size_t outputs);

struct crd_table_sampler {
  crd_transform* style;
  crd_transform* proofer;  // prints what the style makes of a colour; null without an emulation
  Overrides overrides;
  Grid grid;
  double maximum_ink;
  std::array<std::vector<double>, 3> values = {};
  std::array<size_t, 3> position = {};

  size_t outputs() const { return (proofer ? proofer : style)->model.four_colour ? 4 : 3; }
  bool complete() const { return position[0] == values[0].size(); }
};

crd_table_sampler crd_table_sampler_new(crd_transform& style, crd_transform* proofer,
                                        const TableSizes& sizes, const crd_request& request);
// The one at its position, which moves on: fastest in b*, slowest in L*.
TableEntry crd_table_next(crd_table_sampler& sampler);

}  // namespace rip::plugin::crdmaker
