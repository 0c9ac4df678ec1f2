// Tint levels of rasters without screens.
#include "core/halftone/tint_levels.h"

#include <algorithm>

#include "core/graphics/gstate.h"
#include "core/separation/colorant_set.h"

namespace rip {

uint16_t max_tint_level(int32_t /*screen*/, int32_t /*colorant*/) {
  const colorant_set* colorants = current_gstate->colorants;
  int32_t values = colorants ? colorants->values_per_component : 256;
  return static_cast<uint16_t>(values - 1);
}

TintClass classify_tint_level(int32_t screen, int32_t colorant, uint16_t level) {
  if (level < 1) return TintClass::full_ink;
  return level < max_tint_level(screen, colorant) ? TintClass::tint : TintClass::paper;
}

void quantise_tints(int32_t screen, std::span<const int32_t> colorants,
                    std::span<const float> values, std::span<uint16_t> levels) {
  for (size_t i = 0; i < levels.size(); ++i) {
    double top = max_tint_level(screen, colorants[i]);
    double value = std::clamp(double(values[i]), 0.0, 1.0);
    levels[i] = static_cast<uint16_t>(top * value + 0.5);
  }
}

double tint_fraction(int32_t screen, int32_t colorant, uint16_t level) {
  return double(level) / max_tint_level(screen, colorant);
}

}  // namespace rip
