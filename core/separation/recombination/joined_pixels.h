// Joining plates where what an ink looks like depends on the others, as in RGB, in gray, and
// wherever CMYK is converted as a whole.
//
// What a mark looks like there depends on all that the other plates have in its place, and no order
// of the marks tells that. So each plate is painted by itself, as the press has it, and what its
// pixels come to together goes onto the page: as bitmaps where there are few colours, and as
// pictures elsewhere.
#pragma once

#include "core/separation/recombination/joined_inks.h"
#include "core/separation/recombination/joined_objects.h"

namespace rip {

// For a page that only its last plates have shown to need it. False after VMerror.
[[nodiscard]] bool recombine_turn_to_pixels(std::span<joined_object> objects);

// Shadings and the cells of screens have been painted as the inks of their plates. The current
// graphics state has the plates' space for fills, and the screen of the page. False after an error;
// the page is incomplete then.
[[nodiscard]] bool recombine_join_pixels(std::span<joined_object> objects, const JoinedInks& inks,
                                         std::span<const std::string> names);

}  // namespace rip
