// Making and measuring figures.
#include "tests/trapper/support/figures.h"

#include <freetype/freetype.h>
#include <freetype/ftoutln.h>

#include <sstream>
#include <stdexcept>

namespace rip::plugin::trapper {
namespace {

// Builds outlines as lists of path elements and measures them as flattened polygons. The drawing
// calls pass through `add`, which links an element to the one before it. `rings` turns the
// elements into point lists, and the winding, perimeter and nearest-edge functions walk those
// lists as closed loops. `path` and `figure_of` convert to and from the engine's path type.
GPS_point point_of(const FT_Vector* vector) {
  return {double(vector->x), double(vector->y)};
}

// Joins the last point to the first even if the ring already repeats it; that only adds an edge of
// zero length.
template <typename Each>
void for_each_edge(const Rings& rings, Each each) {
  for (const Ring& ring : rings) {
    for (size_t i = 0; i < ring.size(); i++) each(ring[i], ring[i + 1 < ring.size() ? i + 1 : 0]);
  }
}

}  // namespace

Figure& Figure::add(GPS_pathelement element) {
  if (!elements.empty()) element.from = elements.back().to;
  if (element.kind == SegmentKind::closepath) {
    // A closepath ends where its subpath began. An earlier moveto must exist, as nothing else
    // stops this loop.
    auto start = elements.rbegin();
    while (start->kind != SegmentKind::moveto) ++start;
    element.to = start->to;
  }
  elements.push_back(element);
  return *this;
}

Figure Figure::transformed(const GPS_matrix& matrix) const {
  Figure result = *this;
  for (GPS_pathelement& e : result.elements) {
    for (GPS_point* p : {&e.from, &e.to, &e.control1, &e.control2}) *p = GPS_transform(matrix, *p);
  }
  return result;
}

Rings Figure::rings(int steps_of_curve) const {
  Rings rings;
  for (const GPS_pathelement& e : elements) {
    if (e.kind == SegmentKind::moveto) rings.emplace_back();
    // Adds the points strictly inside the curve: 4 steps give t = 0.25, 0.5 and 0.75. The end
    // follows below as the exact `to`. A moveto must come first, or there is no ring to add to.
    for (int i = 1; e.kind == SegmentKind::curveto && i < steps_of_curve; i++) {
      const double t = double(i) / steps_of_curve, s = 1 - t;
      rings.back().push_back(e.from * (s * s * s) + e.control1 * (3 * s * s * t) +
                             e.control2 * (3 * s * t * t) + e.to * (t * t * t));
    }
    rings.back().push_back(e.to);
  }
  return rings;
}

GPS_box Figure::box() const {
  GPS_box box;
  for (const GPS_pathelement& e : elements) {
    box.add(e.to);
    // The control points bound the curve, so the box contains it but may be larger.
    if (e.kind == SegmentKind::curveto) box.add(GPS_box::around(e.control1, e.control2));
  }
  return box;
}

size_t Figure::count(SegmentKind kind) const {
  return size_t(std::ranges::count(elements, kind, &GPS_pathelement::kind));
}

PathRef Figure::path() const {
  PathRef path = GPS_new_path();
  for (const GPS_pathelement& e : elements) {
    if (e.kind == SegmentKind::moveto) path->moveto(e.to);
    if (e.kind == SegmentKind::lineto) path->lineto(e.to);
    if (e.kind == SegmentKind::curveto) path->curveto(e.control1, e.control2, e.to);
    if (e.kind == SegmentKind::closepath) path->closepath();
  }
  return path;
}

std::string Figure::postscript() const {
  std::ostringstream text;
  const auto put = [&](GPS_point p) { text << p.x << ' ' << p.y << ' '; };
  for (const GPS_pathelement& e : elements) {
    if (e.kind == SegmentKind::curveto) put(e.control1), put(e.control2);
    if (e.kind != SegmentKind::closepath) put(e.to);
    // Indexed by the enum's value, so the words must keep the order of SegmentKind.
    text << std::array{"moveto ", "lineto ", "curveto ", "closepath "}[size_t(e.kind)];
  }
  return text.str();
}

Figure operator+(Figure a, const Figure& b) {
  // Going through `add` relinks `from` at the joint; the fill rule stays that of `a`.
  for (const GPS_pathelement& element : b.elements) a.add(element);
  return a;
}

Figure figure_of(const GPS_path& path) {
  Figure figure;
  for (GPS_path_walk walk(path); const GPS_pathelement* element = walk.next();)
    figure.add(*element);
  return figure;
}

Figure polygons(const Rings& rings) {
  Figure figure;
  for (const Ring& ring : rings) {
    // Each ring needs at least one point.
    figure.move(ring[0]);
    for (size_t i = 1; i < ring.size(); i++) figure.line(ring[i]);
    figure.close();
  }
  return figure;
}

Figure rectangle(double x0, double y0, double x1, double y1) {
  return polygon({{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}});
}

Figure circle(double x, double y, double radius) {
  constexpr double kHandle = 0.5522847498;
  Figure figure;
  GPS_point spoke = {radius, 0};
  figure.move(spoke);
  for (int i = 0; i < 4; i++) {
    const GPS_point next = turned_left(spoke);
    figure.curve(spoke + next * kHandle, next + spoke * kHandle, next);
    spoke = next;
  }
  return figure.close().moved(x, y);
}

Figure glyph_figure(const std::string& font, char character, double size) {
  FT_Library library;
  FT_Face face;
  const std::string file = "/usr/share/fonts/opentype/urw-base35/" + font + ".otf";
  if (FT_Init_FreeType(&library) || FT_New_Face(library, file.c_str(), 0, &face) ||
      FT_Load_Char(face, FT_ULong(character), FT_LOAD_NO_SCALE)) {
    throw std::runtime_error("no glyph from " + file);
  }
  // `conic_to` stays null, so the font's outlines must be free of quadratic curves. A callback
  // that returns nonzero would stop the walk.
  FT_Outline_Funcs walk = {};
  walk.move_to = [](const FT_Vector* to, void* figure) {
    static_cast<Figure*>(figure)->move(point_of(to));
    return 0;
  };
  walk.line_to = [](const FT_Vector* to, void* figure) {
    static_cast<Figure*>(figure)->line(point_of(to));
    return 0;
  };
  walk.cubic_to = [](const FT_Vector* a, const FT_Vector* b, const FT_Vector* to, void* figure) {
    static_cast<Figure*>(figure)->curve(point_of(a), point_of(b), point_of(to));
    return 0;
  };
  Figure figure;
  FT_Outline_Decompose(&face->glyph->outline, &walk, &figure);
  // Frees the face too, so the outline must have been walked by now.
  FT_Done_FreeType(library);
  // Unscaled loading gives font units, taken as 1000 to the em: at size 12, 500 units become 6.
  return figure.transformed(GPSscalematrix(size / 1000, size / 1000));
}

int winding_at(const Rings& rings, GPS_point p) {
  int winding = 0;
  for_each_edge(rings, [&](GPS_point a, GPS_point b) {
    // Counts the edges that a ray from `p` towards greater x crosses, upward ones as 1 and
    // downward ones as -1. An end exactly at the level counts as below it, so a shared corner is
    // not counted twice and level edges drop out.
    if ((a.y <= p.y) == (b.y <= p.y)) return;
    if ((cross(b - a, p - a) > 0) == (b.y > a.y)) winding += b.y > a.y ? 1 : -1;
  });
  return winding;
}

double distance_to(GPS_point a, GPS_point b, GPS_point p) {
  // Clamping keeps the nearest point on the segment: from (0, 0) to (10, 0) with p = (13, 4), t is
  // 1.3, cut to 1, and the distance is 5. The test for equal ends avoids dividing by zero.
  const double t = a == b ? 0 : std::clamp(dot(p - a, b - a) / squared(b - a), 0.0, 1.0);
  return length(between(a, b, t) - p);
}

double distance_to(const Rings& rings, GPS_point p) {
  double least = GPS_box::kFar;
  for_each_edge(rings, [&](GPS_point a, GPS_point b) {
    // Skips edges whose box is farther off than the best so far. Without any edges the result
    // stays kFar.
    if (GPS_box::around(a, b).grown(least).meets({p.x, p.y, p.x, p.y})) {
      least = std::min(least, distance_to(a, b, p));
    }
  });
  return least;
}

double perimeter(const Rings& rings) {
  double sum = 0;
  for_each_edge(rings, [&](GPS_point a, GPS_point b) { sum += length(b - a); });
  return sum;
}

}  // namespace rip::plugin::trapper
