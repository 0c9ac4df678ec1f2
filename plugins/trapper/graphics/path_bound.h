// Keeps the coordinates of a flat path near the device, for scan conversion.
#pragma once

#include "plugins/trapper/graphics/path.h"

namespace rip::plugin::trapper {

// Presses what lies outside the box onto its sides. Inside, the result fills and strokes as the
// path does. It is the path itself when that lies inside.
PathRef GPS_bound_path_to(const PathRef& flat_path, const GPS_box& box);

// The same for the current device, with a margin that no join of the current line reaches across.
PathRef GPSboundpath(const PathRef& flat_path);

// Trapping knows no dashes: the path itself, or null when it is not flat.
PathRef GPS_dashpath(const PathRef& flat_path);

}  // namespace rip::plugin::trapper
