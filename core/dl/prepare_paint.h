// What comes before every painting on the page: the current clip and colour become those of the
// objects that follow.
#pragma once

#include <cstdint>

namespace rip {

[[nodiscard]] bool page_prepare_paint(int color_type);
// The page is being erased, or covered by a fill: by its paper it is known as a negative, since
// jobs turn single marks around, too.
[[nodiscard]] bool page_note_paper();
// Bare paper has been made full ink, by those functions or by the job's parameter.
bool page_paper_is_full();
// Jobs paint the paper of a negative instead of erasing the page. That holds for all plates, too:
// those of spot colours must be negative, unless only the ground was turned around. Not for a sheet
// of several pages, whose ground is shared.
void page_settle_ground();
// The most objects that the coming painting adds, where the characters of a string stay apart.
inline int32_t announced_objects = 1;

}  // namespace rip
