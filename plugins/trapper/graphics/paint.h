// Filling, stroking and clipping: by the device where it takes paths, else through shapes.
#pragma once

#include "plugins/trapper/graphics/gstate.h"

namespace rip::plugin::trapper {

enum class Painting { fill, eofill, stroke };

inline Painting filling(FillRule rule) {
  return rule == FillRule::nonzero ? Painting::fill : Painting::eofill;
}

// Whether the current device paints such a path itself.
bool GPS_device_takes(Painting painting);
// The pixels of a path under the current graphics state, cut to its device and clip.
ShapeRef GPS_path_shape(const PathRef& path, Painting painting);
void GPS_render_shape(const GPS_shape& shape);

// Paints the current path, which is then a new one.
int GPS_paint(Painting painting);
inline int GPSfill() {
  return GPS_paint(Painting::fill);
}
inline int GPSeofill() {
  return GPS_paint(Painting::eofill);
}
inline int GPSstroke() {
  return GPS_paint(Painting::stroke);
}
int GPSrectfill(GPS_point corner, GPS_point size);

// The current path stays; an empty one changes nothing.
int GPS_clip_with_rule(FillRule rule);
inline int GPSclip() {
  return GPS_clip_with_rule(FillRule::nonzero);
}
inline int GPSeoclip() {
  return GPS_clip_with_rule(FillRule::even_odd);
}
int GPSrectclip(GPS_point corner, GPS_point size);
int GPSinitclip();

}  // namespace rip::plugin::trapper
