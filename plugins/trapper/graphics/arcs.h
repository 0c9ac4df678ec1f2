// Circular arcs as curves. Points are in the user space of the matrix, angles in radians.
#pragma once

#include "plugins/trapper/graphics/path.h"

namespace rip::plugin::trapper {

// Counter-clockwise and clockwise; a line leads to the arc from the current point, if there is one.
void GPS_arc(GPS_path& path, const GPS_matrix& matrix, GPS_point centre, double radius, double from,
             double to);
void GPS_arcn(GPS_path& path, const GPS_matrix& matrix, GPS_point centre, double radius,
              double from, double to);

// Rounds the corner between the current point and `towards`, and tells where the arc touches the
// two lines. 0, or -1 with the error set.
int GPS_arcto(GPS_path& path, const GPS_matrix& matrix, GPS_point corner, GPS_point towards,
              double radius, GPS_point& tangent1, GPS_point& tangent2);

}  // namespace rip::plugin::trapper
