// Plates that a halftone of type 5 with Separations asks for in place of the device's, until the
// job ends. All are about the colorants of the current graphics state, and do nothing where the
// colorants of a pixel stay together.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace rip {

struct colorant_placement {
  int32_t x = 0, y = 0;          // pixels to the right and upwards
  std::optional<int32_t> sheet;  // without one the colorant has a plate of its own
};

// VMerror when a part of the page lies on the old plates already.
[[nodiscard]] bool colorant_set_clear_separations();
// The colorant is used, and goes to these places.
[[nodiscard]] bool colorant_set_place(std::string_view colorant,
                                      std::span<const colorant_placement> placements,
                                      bool background);
// The colorant is painted as another one; without that it is used as itself.
[[nodiscard]] bool colorant_set_map(std::string_view colorant, std::string_view other);

// Devices that were there before the job get their own plates back. `level` is restored to.
void separation_layouts_restore(int level);

}  // namespace rip
