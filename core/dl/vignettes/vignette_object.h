// What becomes of a run that has ended: one object, or its fills one by one.
#pragma once

#include <span>

#include "core/dl/member_list.h"
#include "core/dl/shape_description.h"

namespace rip {

struct vignette_candidate {
  dl_object* object;  // null once it has been handed on
  pixel_box bounds;
  // What it has as a part of a blend: all colorants, with the overprinted ones listed.
  dl_color_cursor vignette_color;
  dl_shape_description description = {};  // while recombining
};

// Both free whatever they can't put on the page. False after an error.
[[nodiscard]] bool vignette_add_one_by_one(std::span<vignette_candidate> candidates);
[[nodiscard]] bool vignette_add_as_one(std::span<vignette_candidate> candidates,
                                       const vignette_traits& traits, vignette_area outline);

void vignette_free_candidates(std::span<vignette_candidate> candidates);

}  // namespace rip
