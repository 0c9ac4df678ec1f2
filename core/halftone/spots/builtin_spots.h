// The dot shapes that are computed by formula, without running their procedures.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace rip {

struct spot_place;  // of a pixel in its cell
using spot_formula = double (*)(const spot_place&);

struct builtin_spot {
  std::string_view name;
  spot_formula formula;
};

// OverrideSpotFunction and findspotfunctionnumber count in this order, so a new shape goes last.
std::span<const builtin_spot> builtin_spot_table();
// -1 for a name that isn't there.
int builtin_spot_index(std::string_view name);
// Null for a name that isn't there.
spot_formula builtin_spot_formula(std::string_view name);
// The dots of TCS screens, which no name stands for.
double chain_spot(const spot_place& place);

// x and y run from -n up to n. Integers, so that pixels that lie alike get the very same value.
double builtin_spot_value(spot_formula formula, int64_t x, int64_t y, int64_t n);

}  // namespace rip
