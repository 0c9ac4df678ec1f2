// The dot shapes that are computed by formula, without running their procedures.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace rip {

constexpr int kNoFormula = 0;
constexpr int kChainFormula = 103;  // of TMS and TCS screens

struct builtin_spot {
  std::string_view name;
  int number;
};

// In the order that OverrideSpotFunction and findspotfunctionnumber count in.
std::span<const builtin_spot> builtin_spot_table();
// -1 for a name that isn't there.
int builtin_spot_index(std::string_view name);
// kNoFormula for a name that isn't there.
int builtin_spot_number(std::string_view name);

// x and y run from -n up to n. Integers, so that pixels that lie alike get the very same value.
double builtin_spot_value(int number, int64_t x, int64_t y, int64_t n);

}  // namespace rip
