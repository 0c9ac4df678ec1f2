// Joined objects with many colours. The colour types for images and for shadings of the current
// graphics state have the plates' space, and the state has the object's screen.
#pragma once

#include "core/dl/member_list.h"
#include "core/separation/recombination/joined_inks.h"

namespace rip {

// Replaces the planes of the plates by one with levels of the page. False after an error.
[[nodiscard]] bool image_recombine_object(dl_image& image, const JoinedInks& inks);

// Paints what the group has recorded onto the page. False after an error.
[[nodiscard]] bool shading_replay(const dl_group& recorded, const JoinedInks& inks);

}  // namespace rip
