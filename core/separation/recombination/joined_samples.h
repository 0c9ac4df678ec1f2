// Joined objects with many colours. The colour types for images and for shadings of the current
// graphics state have the plates' space, and the state has the object's screen.
#pragma once

#include "core/separation/recombination/joined_inks.h"
#include "core/separation/recombination/joined_objects.h"

namespace rip {

// Of an image and its partners: replaces the planes of the plates by levels of the page. False
// after an error.
[[nodiscard]] bool image_recombine_object(std::span<joined_object> partners,
                                          const JoinedInks& inks);

// Paints what the group has recorded onto the page. False after an error.
[[nodiscard]] bool shading_replay(const dl_group& recorded, const ObjectInks& own,
                                  const JoinedInks& inks);

}  // namespace rip
