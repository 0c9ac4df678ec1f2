// Whether a page puts anything on the plate of a colorant: what leaving out blank plates asks.
#pragma once

#include <cstdint>

namespace rip {

struct dl_object;

// By marks in the colorant All the printer lays the plates on each other, so every plate has them.
bool is_for_registration(const dl_object& object);

// True when an object paints the colorant otherwise than the page's background has it. Objects with
// one of the `ignored` flags (DlObjectFlag) don't count, and marks of registration only for
// kColorantAll. What has been rendered in parts can't be looked through any more, and counts as a
// mark.
bool dl_colorant_marked(int32_t colorant, uint8_t ignored = 0);
// For those who have asked before each part.
bool dl_colorant_marked_in_list(int32_t colorant, uint8_t ignored);
// The same for what BeginPage and EndPage have painted, and for nothing else: by DlObjectFlag,
// those of the page setup or of the job.
bool dl_colorant_marked_by_procedure(int32_t colorant, uint8_t whose);
// The same for one object, on the background that the page begins with.
bool dl_object_marks(const dl_object& object, int32_t colorant);

}  // namespace rip
