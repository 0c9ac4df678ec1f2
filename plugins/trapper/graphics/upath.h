// User paths: a path frozen with the matrix that it was made under, to be used under any other.
#pragma once

#include "plugins/trapper/graphics/paint.h"

namespace rip::plugin::trapper {

// A copy shares the path.
struct GPS_upath {
  PathRef path;  // in the device space of `matrix`; may be null
  GPS_matrix matrix = {};
  bool keep_shape = false;  // whether painting keeps its pixels for the next time

  // What was kept: how it was painted, and what that depended on.
  ShapeRef shape = {};
  Painting painting = Painting::fill;
  GPS_gstate painted_under = {};

  bool empty() const { return !path || path->empty(); }
};

GPS_upath GPS_upath_from_current(bool keep_shape = false);
// The path in the present device space; null when its own matrix was singular.
PathRef GPS_upath_to_ctm(const GPS_upath& upath);
int GPS_upath_append(const GPS_upath& upath);
int GPS_upath_set_current(const GPS_upath& upath);

// The pixels under the current graphics state: those that were kept, if they still hold.
ShapeRef GPS_prim_shape(GPS_upath& upath, Painting painting);
// Paints through a shape, in the way it was painted last.
int GPS_upath_render(GPS_upath& upath);
// These leave the current path alone.
int GPS_upath_fill(GPS_upath& upath);
int GPS_upath_eofill(GPS_upath& upath);
int GPS_upath_stroke(GPS_upath& upath);

// Whether two filled paths share a pixel, whatever the device and its clip.
bool GPS_prims_overlap(const PathRef& a, FillRule rule_a, const PathRef& b, FillRule rule_b);

}  // namespace rip::plugin::trapper
