// Stencils of a great many specks, such as dithered pictures and scans of print, and strokes of
// thousands of lines that cross all the time. Their outlines would have an edge for nearly every
// pixel. So their traps are found pixel by pixel: whatever shows within a trap's width of a speck
// is trapped with it. What has no one colour, such as an image, is not; but black specks overprint
// it, and lines in colour keep their outlines there, but for crowds of thin ones, which have no
// traps then, and for large engravings: of those too the lighter side spreads pixel by pixel. Nor
// is an image whose mask is as fine.
#pragma once

#include "core/separation/trapping/zone_run.h"

namespace rip {

// Whether lines cross so often that black ones have to overprint the pictures below them, and
// others take no part in outlines.
[[nodiscard]] bool find_crowds_of_lines(zone_run& run, std::span<const uint32_t> objects);

// Of such a one the plug-in learns only where it is `solid` below something else, which must not be
// trapped with what that hides. False after an error.
[[nodiscard]] bool trap_fine_stencil(zone_run& run, trap_object& object, bool& is_fine,
                                     Outline& solid);

}  // namespace rip
