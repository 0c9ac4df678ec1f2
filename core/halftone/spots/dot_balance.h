// Making the m by m dots of a supercell grow together. Each lies a little differently among the
// pixels, and by their values alone some would be well ahead of others: a pattern that shows.
#pragma once

#include "core/halftone/screen_cell.h"
#include "core/halftone/threshold_sort.h"

namespace rip {

// All take samples in order, and answer false after an error or when the job is to stop.

// In rounds: from the front a pixel for every gap, from the back one for every dot.
[[nodiscard]] bool balance_order(std::span<screen_sample> order, int32_t multiplier);
// Then within the rounds: at random, ...
[[nodiscard]] bool balance_simple(std::span<screen_sample> order, int32_t multiplier);
// ... or so that dots that follow each other lie far apart.
[[nodiscard]] bool balance_supercell(std::span<screen_sample> order, int32_t multiplier,
                                     const screen_cell& cell);

}  // namespace rip
