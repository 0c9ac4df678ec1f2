// The trapper as the program sees it: a binding and 21 calls.
#pragma once

#include "framework/plugin_records.h"
#include "plugins/trapper/graphics/geometry.h"

namespace rip::plugin::trapper {

// Before each zone; whatever the last one left is forgotten. False from within a call.
bool bind_trapper(trapping_binding& binding);

// From the program's pixels to our units. What is no number fails, and huge ones are cut.
GPS_point point_from_rip(double x, double y);

// Has the program add a glyph's outline to the current path, through the calls for paths.
void replay_glyph_outline(TrapGlyph glyph);

}  // namespace rip::plugin::trapper
