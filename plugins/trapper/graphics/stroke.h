// What a stroke of a flat path covers: as pixels, or as an outline.
#pragma once

#include "plugins/trapper/graphics/gstate.h"
#include "plugins/trapper/graphics/scan.h"

namespace rip::plugin::trapper {

// Piece by piece, so spans may overlap. The state's matrix must not be singular.
void GPS_stroke_shape(GPS_span_target& target, const GPS_path& flat_path, const GPS_gstate& state);
// The pixels that the segments pass through.
void GPS_zerostroke_shape(GPS_span_target& target, const GPS_path& flat_path);

// One closed piece for each subpath, to be filled by the nonzero rule. Pieces overlap themselves
// and each other. A width of 0 gives a sliver for each segment.
PathRef GPS_strokeoutline_experimental(const GPS_path& flat_path, const GPS_gstate& state);

}  // namespace rip::plugin::trapper
