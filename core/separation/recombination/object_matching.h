// Whether an object of one plate is the same mark as an object of the plates before.
#pragma once

#include "core/dl/dl_object.h"

namespace rip {

// Its colour has inks of plates, and no levels of the page.
bool dl_object_is_captured(const dl_object& object);

// Equal for objects that match.
uint32_t dl_object_match_key(const dl_object& object, const pixel_box& bounds);

// They paint the same pixels; images may lie a pixel apart.
bool recombine_objects_match(const dl_object& held, const pixel_box& held_bounds,
                             const dl_object& object, const pixel_box& bounds);

// Gives the held object the inks and samples of one that matches it, which is left to be freed.
// False after VMerror.
[[nodiscard]] bool recombine_merge_objects(dl_object& held, dl_object& object);

}  // namespace rip
