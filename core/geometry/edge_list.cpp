// Freeing, comparing and bounding finished edge lists.
#include "core/geometry/edge_list.h"

#include <algorithm>

#include "memory/mm.h"

namespace rip {

void dl_fill_shape_free(edge_list* list) {
  if (list) mm_free(mm_pool_dl, list, list->size);
}

bool dl_shapes_equal(const edge_list& a, const edge_list& b) {
  if (&a == &b) return true;
  if (a.size != b.size || a.chain_count != b.chain_count || a.right_clipped != b.right_clipped ||
      a.extents != b.extents) {
    return false;
  }
  auto same = [](const edge_chain& p, const edge_chain& q) {
    return p.x == q.x && p.y == q.y && p.bottom == q.bottom && p.direction == q.direction &&
           p.first_run == q.first_run;
  };
  return std::equal(a.chains(), a.chains() + a.chain_count, b.chains(), same) &&
         std::equal(a.runs(), a.runs() + a.run_count, b.runs());
}

bool edge_list_bounds(const edge_list& list, const pixel_box& clip, pixel_box& bounds) {
  bounds.x1 = std::max(list.extents.x1, clip.x1);
  bounds.y1 = std::max(list.extents.y1, clip.y1);
  bounds.x2 = list.right_clipped ? clip.x2 : std::min(list.extents.x2, clip.x2);
  bounds.y2 = std::min(list.extents.y2, clip.y2);
  return bounds.x1 <= bounds.x2 && bounds.y1 <= bounds.y2;
}

}  // namespace rip
