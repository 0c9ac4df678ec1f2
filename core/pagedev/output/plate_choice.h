// Which plates the page in progress gives: blank ones can be left out, and a page without colour
// needs only one.
#pragma once

#include "core/pagedev/output/plates.h"

namespace rip {

// All plates, of which those are marked as omitted that would be left out if the page ended now.
PagePlates omit_blank_colorants(const colorant_set& colorants);

// Those that go out, which may be none; tells the monitor what was detected. False after an error:
// the page is of a kind that the device rejects, or marks would be moved off their sheet.
[[nodiscard]] bool plates_for_output(const colorant_set& colorants, PagePlates& plates);

// Before the display list is painted and dropped in the middle of a page.
void note_marks_of_part(colorant_set& colorants);

}  // namespace rip
