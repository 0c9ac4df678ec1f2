// Plates that a halftone of type 5 with Separations asks for: not built, so a page keeps those of
// its device. All are about the colorants of the current graphics state.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace rip {

struct colorant_placement {
  int32_t x, y;  // pixels to the right and upwards
  int32_t sheet;
};

[[nodiscard]] inline bool colorant_set_clear_separations() {
  return true;
}
// The colorant is used, and goes to these places.
[[nodiscard]] inline bool colorant_set_place(std::string_view /*colorant*/,
                                             std::span<const colorant_placement> /*placements*/,
                                             bool /*background*/) {
  return true;
}
// The colorant is painted as another one; without that it is used as itself.
[[nodiscard]] inline bool colorant_set_map(std::string_view /*colorant*/,
                                           std::string_view /*other*/) {
  return true;
}

}  // namespace rip
