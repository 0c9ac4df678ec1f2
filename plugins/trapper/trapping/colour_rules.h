// The colour of a trap against something that has no one colour: some of the flat colour's inks.
#pragma once

#include "plugins/trapper/primitives/rip_queries.h"

namespace rip::plugin::trapper {

// Nobody misses it.
inline constexpr float kTraceOfInk = 0.05f;

// Whether the top colour takes no ink of the other one away, and lets some through. What both leave
// alone, as white below all of a label, goes on past their edge.
bool veOverprints(RipColour top, RipColour bottom, bool bottom_is_image);

// Writes into `trap` by the current ColourAlgorithm, and makes it overprint. False, with nothing
// written, when `flat` is null or both colours are one and the same ink.
bool VeSetIndeterminantSpreadColor(RipColour flat, RipColour other, SpreadColor& trap);

bool VePrimIsSuperBlack(const VePrim& prim);
// A panel or shadow of solid black that leaves the inks below it. Contours and letters may be as
// thin as a trap, and what lies on them spreads under them for less.
bool veIsBlackOverprint(const VePrim& prim);
// So much of a trap's width of it is enough for that: casings are as thin as traps.
inline constexpr double kUnderBlack = 0.6;

// Beside a rich black of that ink: whether the primitive is one, too. Plain black doesn't count:
// what only its plate has changes no other.
bool veGoesOnInBlack(const VePrim& prim, int32_t black);
// Whether it ends the black of what lies below it.
bool veLightensBlack(const VePrim& prim, int32_t black);

}  // namespace rip::plugin::trapper
