// What comes before every painting on the page: the current clip and colour become those of the
// objects that follow.
#pragma once

namespace rip {

[[nodiscard]] bool page_prepare_paint(int color_type);

}  // namespace rip
