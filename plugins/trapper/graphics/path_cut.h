// Reduces a filled path to what matters inside a box, so that work on the box costs what lies in
// it.
#pragma once

#include "plugins/trapper/graphics/path.h"

namespace rip::plugin::trapper {

struct GPS_cut {
  // Has the winding numbers of the whole path inside the box, and any outside. Segments that come
  // near the box are kept as they are, so outlines that coincided still do.
  PathRef path;
  // False when no segment comes near. The box then has one winding number all over.
  bool has_edges = false;
  int64_t winding = 0;

  bool covers_all(FillRule rule) const { return !has_edges && is_inside(winding, rule); }
  bool covers_nothing(FillRule rule) const { return !has_edges && !is_inside(winding, rule); }
};

// The box is taken as far as it is within reach; no point of the result is much farther out.
GPS_cut GPS_cut_path(const PathRef& path, const GPS_box& box);

// For a graph, which would work out all the crossings of what sticks out: lines end at the sides of
// `window`, a part of the box, and the result is right only in there. Curves are divided as by a
// cut to the box. Not for what is painted, where a line's pixels depend on its ends.
GPS_cut GPS_trim_path(const PathRef& path, const GPS_box& window, const GPS_box& box);

// Around all that a path of lines has, along its longest one, with so much room on either side.
GPS_strip GPS_strip_around(const GPS_path& path, double room);
// A path of lines that has the same winding numbers in the strip. A box around a slanted line has
// much that the line is far from.
PathRef GPS_trim_to_strip(const PathRef& path, const GPS_strip& strip);

// Of the lines of an edge, at least those that come near the box.
PathRef GPS_lines_near(const PathRef& edge, const GPS_box& box);
PathRef GPS_lines_near(const PathRef& edge, const GPS_strip& strip);

}  // namespace rip::plugin::trapper
