// Engravings whose lines are shapes, as drawing programs leave them, and tones of drawn dots.
#pragma once

#include "core/separation/trapping/zone_run.h"

namespace rip {

// Of a single piece. `polygons` are only there to be used again.
[[nodiscard]] bool find_lines(const dl_member& piece, PixelPolygons& polygons, TrapLines& lines);

// Shapes of one colour that were painted one after the other, and that together are an engraving.
// Puts those of each side by side, and tells of each piece to which of them it belongs, or 0.
[[nodiscard]] bool find_engravings(std::span<dl_member> pieces, std::vector<uint32_t>& engravings);

// Whether it is a line, drawn or as a shape.
[[nodiscard]] bool find_line(trap_object& object, bool& is_line);

// Gives such a line its `line_width`: it loses as little of its colour to traps as a stroke does.
// But a river or a road that lies alone has the whole trap, and so has a frame however many labels
// with theirs lie around it. The outer lines go with those within.
[[nodiscard]] bool find_engraving(zone_run& run, trap_object& object);

}  // namespace rip
