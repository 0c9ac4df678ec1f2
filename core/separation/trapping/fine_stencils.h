// Stencils whose specks and gaps are hardly wider than traps, such as dithered pictures and scans
// of print. Their outlines would have an edge for nearly every pixel, and the traps along these
// would fill all that lies between. So they are painted as if they did, without any outline: where
// specks and ground need a trap, the lighter of them goes on under the darker one. Over images,
// text or a great many shapes, black specks overprint, and others are left as they are.
#pragma once

#include "core/separation/trapping/zone_run.h"

namespace rip {

// Such a one is not described to the plug-in. False after an error.
[[nodiscard]] bool trap_fine_stencil(zone_run& run, trap_object& object, bool& is_fine);

}  // namespace rip
