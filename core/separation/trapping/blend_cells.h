// What shows of a shading or blend at a place. The rings of a radial one lie in each other, and so
// do the steps of many blends: by their boxes, every letter on them would lie on nearly all.
#pragma once

#include "core/dl/member_list.h"
#include "memory/growing_array.h"

namespace rip {

using GroundObjects = GrowingArray<const dl_object*, 16>;

struct shown_member {
  const dl_object* object;
  uint32_t number;            // in the order of painting
  const shown_member* below;  // the next one down that shows in the same cell
};

// Square ones from the top left of the box, row by row, each with its topmost member.
struct blend_cells {
  static constexpr int32_t kSide = 128;

  pixel_box box;
  int32_t columns;
  const shown_member** tops;
};

// In the pool, with all that it has. Null after an error.
[[nodiscard]] const blend_cells* make_blend_cells(const dl_member_list& blend, mm_pool* pool);

// Appends the members that may show within the box, in the order of painting.
[[nodiscard]] bool add_shown_members(const blend_cells& cells, const pixel_box& box,
                                     GroundObjects& members);

}  // namespace rip
