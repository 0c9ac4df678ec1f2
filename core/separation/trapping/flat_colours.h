// Pictures that are drawings in a few flat colours, as logos are. Of a name with a hard shadow the
// letters and the shadow touch, but each has its own traps with the ground, as if it were drawn.
#pragma once

#include <vector>

#include "core/dl/member_list.h"
#include "core/separation/trapping/trap_inks.h"

namespace rip {

struct FlatArea {
  edge_list* edges;          // in the page's pool
  std::vector<float> tints;  // none for what isn't flat
};

// The areas of one colour; none for a photograph, and where there is nothing to trap. Between two
// of them lie samples that are neither, for smoothness: each of these goes to one of its
// neighbours.
[[nodiscard]] bool find_flat_areas(const dl_member& picture, std::span<const trap_ink> inks,
                                   std::vector<FlatArea>& areas);

}  // namespace rip
