// The traps that are painted directly above a primitive.
#pragma once

#include "plugins/trapper/primitives/prim.h"

namespace rip::plugin::trapper {

// First those that it has covered as a twin and those that its neighbours spread into it, then the
// centre-line traps that it spreads into neighbours below it. A centre-line trap must lie above
// both of its primitives, so it always comes with the upper one, and once.
void veRenderSpreadsAgainst(VePrim& prim, const VeView& view);

}  // namespace rip::plugin::trapper
