// What the functions of a shading put on one plate, kept without PostScript: as samples between
// which it is linear within the smoothness. Tints are shares of the colorant's top level.
#pragma once

#include "core/dl/shading/shading_params.h"

namespace rip {

struct tree_sample {
  double position;  // two that share one are the sides of a jump, the lower first
  union {
    double tint;              // on the last level
    const sample_tree* next;  // elsewhere: along the next input
  };
};

// One level for each input. It lies in the page's pool.
struct sample_tree {
  uint32_t count;  // at least 2; they lie behind the record, in ascending order
  uint32_t levels_below;

  std::span<const tree_sample> samples() const {
    return {reinterpret_cast<const tree_sample*>(this + 1), count};
  }
};

// A copy of the samples; null after VMerror.
[[nodiscard]] const sample_tree* sample_tree_make(std::span<const tree_sample> samples,
                                                  uint32_t levels_below);

// Gives the parameters the tree of their separation. configurationerror when the colours lack it.
[[nodiscard]] bool shading_sample_tables_build(shading_params& params);

// Beyond the ends it stays as it is there.
double shading_sample_lookup(const sample_tree& tree, const double* inputs, Side side);
// The first jump strictly inside the interval of the first input.
bool shading_sample_discontinuity(const sample_tree& tree, Interval where, double& position);
// One that stands for all in the interval of the first input: 0 or 1 only when all are that.
double shading_sample_range_max(const sample_tree& tree, Interval where);

// The tree in a function's place, for painting the shading after all. Null after VMerror.
[[nodiscard]] function_ptr sample_tree_function(const sample_tree& tree);

}  // namespace rip
