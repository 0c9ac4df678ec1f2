// Shapes that a page paints twice in one place, as where a new price lies over the old one.
//
// A plate shows only the later one. But plates are matched as they come, and one that lacks the
// earlier shape, or the later, has then joined its ink with the wrong one: a new red price with the
// old black one, which nobody sees. What is hidden goes, and what it was joined with goes up to the
// later shape. No plate's pixels change by that, only what belongs together.
#pragma once

#include "core/separation/recombination/joined_inks.h"
#include "core/separation/recombination/joined_objects.h"

namespace rip {

// When the page is complete. False after an error.
[[nodiscard]] bool recombine_join_repeated_shapes(JoinedObjects& objects, const JoinedInks& inks);

}  // namespace rip
