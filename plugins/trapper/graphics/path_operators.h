// The operators on the current path. Points are in user space.
#pragma once

#include "plugins/trapper/graphics/gstate.h"

namespace rip::plugin::trapper {

// Does nothing while the outline of a character is being collected.
void GPSnewpath();
void GPSmoveto(GPS_point p);
int GPSrmoveto(GPS_point by);
int GPSlineto(GPS_point p);
int GPSrlineto(GPS_point by);
int GPScurveto(GPS_point control1, GPS_point control2, GPS_point end);
void GPSclosepath();
// A closed subpath.
void GPS_add_rectangle(GPS_point corner, GPS_point size);

// The current path, to be changed.
inline GPS_path& GPS_own_path() {
  return gstate().path.make_private();
}

std::optional<GPS_point> GPScurrentpoint();
std::optional<GPS_box> GPSpathbbox();
inline bool GPSpathisempty() {
  return gstate().path->empty();
}
inline size_t GPSpathsize() {
  return gstate().path->segments().size();
}
bool GPSpathispoint();
bool GPSpathisrect();

// The current path as it is in user space; null when the matrix is singular.
PathRef GPS_user_space_path();

// `each` gets every element in user space, and may change the current path.
template <typename Each>
int GPSpathforall(Each each) {
  const PathRef path = GPS_user_space_path();
  if (!path) return -1;
  for (GPS_path_walk walk(*path); const GPS_pathelement* element = walk.next();) each(*element);
  return 0;
}

void GPSflattenpath();
// The outline has no overlaps, and either rule fills it.
int GPSstrokepath();

}  // namespace rip::plugin::trapper
