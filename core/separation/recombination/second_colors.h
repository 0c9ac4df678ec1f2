// When a page is complete: telling objects that stay apart which inks the other plates have where
// they lie, so that all inks of a mark go through the colour chain together.
#pragma once

#include "core/separation/recombination/joined_objects.h"

namespace rip {

// Sets `color2`, `lent` and `screened`. Shadings get the others' tables. `mixed`: inks can't be
// painted apart. False after an error.
[[nodiscard]] bool recombine_settle_second_colors(JoinedObjects& objects, bool mixed);

}  // namespace rip
