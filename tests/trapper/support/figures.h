// Outlines as the tests write them, and what they cover, reckoned without the engine.
#pragma once

#include <string>
#include <vector>

#include "plugins/trapper/graphics/path.h"

namespace rip::plugin::trapper {

using Ring = std::vector<GPS_point>;
using Rings = std::vector<Ring>;

struct Figure {
  std::vector<GPS_pathelement> elements;
  FillRule rule = FillRule::nonzero;

  Figure& move(GPS_point to) { return add({SegmentKind::moveto, {}, to, {}, {}}); }
  Figure& line(GPS_point to) { return add({SegmentKind::lineto, {}, to, {}, {}}); }
  Figure& curve(GPS_point a, GPS_point b, GPS_point to) {
    return add({SegmentKind::curveto, {}, to, a, b});
  }
  Figure& close() { return add({SegmentKind::closepath, {}, {}, {}, {}}); }
  Figure& add(GPS_pathelement element);

  Figure transformed(const GPS_matrix& matrix) const;
  Figure moved(double x, double y) const { return transformed(GPStranslatematrix({x, y})); }
  Figure even_odd() const { return {elements, FillRule::even_odd}; }
  // A closed subpath ends with its first point again.
  Rings rings(int steps_of_curve = 32) const;
  GPS_box box() const;
  size_t count(SegmentKind kind) const;
  PathRef path() const;
  std::string postscript() const;
};

Figure operator+(Figure a, const Figure& b);
Figure figure_of(const GPS_path& path);
Figure polygons(const Rings& rings);
inline Figure polygon(const Ring& ring) {
  return polygons({ring});
}
Figure rectangle(double x0, double y0, double x1, double y1);
Figure circle(double x, double y, double radius);
// A character of one of the URW base fonts, such as "NimbusRoman-Bold".
Figure glyph_figure(const std::string& font, char character, double size);

int winding_at(const Rings& rings, GPS_point p);
// To the nearest edge, those that close the rings included.
double distance_to(const Rings& rings, GPS_point p);
double distance_to(GPS_point a, GPS_point b, GPS_point p);
double perimeter(const Rings& rings);

}  // namespace rip::plugin::trapper
