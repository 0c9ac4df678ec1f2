// Objects that belong together, in the order of painting: those of a pattern's cell or of a
// shading.
//
// They lie in blocks with a box around each, so that a band passes over most of a large mesh
// without looking at it.
#pragma once

#include <span>

#include "core/dl/dl_object.h"
#include "core/dl/vignettes/vignette_traits.h"

namespace rip {

struct dl_member {
  dl_object* object;
  pixel_box bounds;
};

struct dl_member_block {
  dl_member_block* next;
  pixel_box bounds;
  uint32_t count;
  uint32_t capacity;  // of the members that lie behind the record

  std::span<dl_member> members() { return {reinterpret_cast<dl_member*>(this + 1), count}; }
};

struct dl_member_list {
  dl_member_block* first = nullptr;
  dl_member_block* last = nullptr;
  pixel_box bounds = kNoPixels;

  bool empty() const { return !first; }

  // Stops with false when `each` answers it.
  template <typename Function>
  bool for_members_in(const pixel_box& box, Function&& each) const {
    pixel_box common;
    for (dl_member_block* block = first; block; block = block->next) {
      if (!intersect(block->bounds, box, common)) continue;
      for (const dl_member& member : block->members()) {
        if (intersect(member.bounds, box, common) && !each(*member.object)) return false;
      }
    }
    return true;
  }
  template <typename Function>
  bool for_members(Function&& each) const {
    return for_members_in(bounds, each);
  }
};

struct shading_info;

struct vignette_area {
  edge_list* edges;  // null: there is none, or nothing of it lies within the clip
  FillFlags rule;
};

// All that a shading paints, or the fills of a blend. Its colour names the colorants; the levels
// there mean nothing.
struct dl_group : dl_object {
  dl_member_list members;
  shading_info* info;        // null unless it was recorded for recombination
  vignette_traits vignette;  // without a step for a shading
  // Around all members of a vignette, to be seen under the group's clip.
  vignette_area outline_trap;
};

}  // namespace rip
