// Tint levels: the steps that a colorant has on the raster. 0 is full ink and the top level bare
// paper, so levels grow with the light that they leave.
#pragma once

#include <cstdint>
#include <span>

namespace rip {

enum class TintClass {
  full_ink = 1,  // level 0
  paper = 2,     // the top level
  tint = 3,
};

// The top level of a colorant under a screen. An 8-bit raster has levels 0 to 255; a 1-bit one has
// as many as the screen makes of its cells, and 0 and 1 without a screen.
uint16_t max_tint_level(int32_t screen, int32_t colorant);
TintClass classify_tint_level(int32_t screen, int32_t colorant, uint16_t level);
// Values from 0 to 1, one for each colorant, to levels.
void quantise_tints(int32_t screen, std::span<const int32_t> colorants,
                    std::span<const float> values, std::span<uint16_t> levels);
// The level as a share of the top level.
double tint_fraction(int32_t screen, int32_t colorant, uint16_t level);

}  // namespace rip
