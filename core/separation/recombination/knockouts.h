// White fills, or white pictures, by which a plate makes room for what others show. Programs that
// separate by themselves paint a picture on the plates whose ink it has, and on all others they
// fill its area with white.
//
// On a composite page the picture itself has none of those inks, and traps are made by that. So
// what lies on white takes it for its own. A fill of which that leaves no more than a rim goes: its
// pixels were rounded otherwise, or it was made larger to be sure, and the rim would part the
// picture from its ground.
#pragma once

#include "core/separation/recombination/joined_inks.h"
#include "core/separation/recombination/joined_objects.h"

namespace rip {

// When the page is complete, before second colours are settled. False after an error.
[[nodiscard]] bool recombine_take_knockouts(JoinedObjects& objects, const JoinedInks& inks,
                                            bool managed);

}  // namespace rip
