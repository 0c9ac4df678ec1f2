// Artwork that a pattern repeats, such as a brand's sign all over a box. It has the traps that it
// would have if its marks were drawn one by one; those of hatching and tones are too fine for that.
#pragma once

#include "core/dl/member_list.h"
#include "core/separation/trapping/trap_store.h"

namespace rip {

// Appends the marks of a pattern in the place of what it paints; none of any other object.
[[nodiscard]] bool add_repeated_artwork(TrapStore& store, const dl_member& painted,
                                        GrowingArray<dl_member, 1>& marks);

}  // namespace rip
