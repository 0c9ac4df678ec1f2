// The colour of a trap against something that has no one colour: some of the flat colour's inks.
#pragma once

#include "plugins/trapper/primitives/rip_queries.h"

namespace rip::plugin::trapper {

// Writes into `trap` by the current ColourAlgorithm, and makes it overprint. False, with nothing
// written, when `flat` is null or both colours are one and the same ink.
bool VeSetIndeterminantSpreadColor(RipColour flat, RipColour other, SpreadColor& trap);

bool VePrimIsSuperBlack(const VePrim& prim);

}  // namespace rip::plugin::trapper
