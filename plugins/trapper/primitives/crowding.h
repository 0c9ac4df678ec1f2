// Whether comparing a page's shapes in pairs would take longer than looking at its pixels.
#pragma once

#include "plugins/trapper/primitives/prim.h"

namespace rip::plugin::trapper {

// The primitives carry their stacking order. `cells` are squares of the page, each with the numbers
// of those that come near it.
bool veIsCrowded(std::span<VePrim* const> prims, std::span<const Vec<uint32_t>> cells,
                 double cell_side);

}  // namespace rip::plugin::trapper
