// Inks that lie solid below a whole label of a joined page, such as its white, silver or varnish.
//
// No two colours there can differ in such an ink, and it has no edge that a shifted plate could
// open. So it has no part in what is trapped, and no trap touches it. All else leaves that plate
// alone: pictures would pass for soft shadows, and what knocks out others for what overprints. On
// composite pages the painting order tells, and there are none.
#pragma once

#include <span>

#include "core/separation/trapping/trap_inks.h"

namespace rip {

struct trap_object;

// Sets `underbase` of what lies on such a fill, and of the fill itself: to all inks where it has no
// other. A black fill keeps the ink, which is held back from its edge, and what lies on it gets
// `solid_below`. The page's background comes first. False after VMerror.
[[nodiscard]] bool find_underbases(std::span<trap_object> objects, std::span<const trap_ink> inks);

}  // namespace rip
