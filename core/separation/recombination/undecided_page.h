// Gray that comes first on a page may be a plate's, and may as well be that of a composite page,
// where registration marks, transfer functions and intercepts have their say. So it is painted both
// ways until the page has shown what it is.
//
// Colours have the ink of the plate behind the colorants of the page. Images and shadings, which
// keep their colours elsewhere, have a second object for the page.
#pragma once

#include "core/dl/device_operations.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/separation_detection.h"

namespace rip {

struct joined_object;
struct vignette_record;

// What is converted while it lives comes out as without recombination.
class AsOnPage {
 private:
  RecombinationSuspended not_captured_;
  DetectionSuspended noted_already_;
};

// Leaves the colour nothing but the ink, or nothing. False after VMerror.
[[nodiscard]] bool leave_ink_of_plate(dl_color_entry*& color);

// Puts the object onto the page as the page has it. It stays the caller's unless it is `kept`.
AddResult add_as_on_page(dl_object* object, const pixel_box& bounds);
// The members of a blend become one object there. They are handed over. False after VMerror.
[[nodiscard]] bool add_blend_on_page(std::span<joined_object> members,
                                     const vignette_record& record);
// Leaves it what the plate has. Pictures that are placed there keep their colours. False after
// VMerror.
[[nodiscard]] bool leave_to_plate(dl_object& object);

}  // namespace rip
