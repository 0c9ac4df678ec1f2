// Bounding a path by a box.
#include "plugins/trapper/graphics/path_bound.h"

#include "plugins/trapper/graphics/gstate.h"

namespace rip::plugin::trapper {
namespace {

// Appends the points, pressed into the box, at which a line crosses the lines of the box's sides,
// and then its end.
void add_pressed_line(Vec<GPS_point>& points, GPS_point from, GPS_point to, const GPS_box& box) {
  const size_t first = points.size();
  const GPS_point way = to - from;
  for (const double x : {box.x0, box.x1}) {
    if ((from.x < x) == (to.x < x)) continue;
    points.push_back(box.nearest({x, from.y + way.y * ((x - from.x) / way.x)}));
  }
  for (const double y : {box.y0, box.y1}) {
    if ((from.y < y) == (to.y < y)) continue;
    points.push_back(box.nearest({from.x + way.x * ((y - from.y) / way.y), y}));
  }
  const GPS_point sense = {way.x < 0 ? -1.0 : 1.0, way.y < 0 ? -1.0 : 1.0};
  std::sort(points.begin() + first, points.end(),
            [&](GPS_point a, GPS_point b) { return dot(a, sense) < dot(b, sense); });
  points.push_back(box.nearest(to));
}

bool along_side(GPS_point a, GPS_point b, const GPS_box& box) {
  return (a.x == b.x && (a.x == box.x0 || a.x == box.x1)) ||
         (a.y == b.y && (a.y == box.y0 || a.y == box.y1));
}

// The line that closes an open subpath counts for a fill but must not be stroked. So what of it
// runs along the sides is added to the subpath's two ends, and the gap left is what crosses the
// box.
void add_closing_line(Vec<GPS_point>& points, GPS_point from, GPS_point to, const GPS_box& box) {
  Vec<GPS_point> closing;
  add_pressed_line(closing, from, to, box);
  auto next = closing.begin();
  for (; next + 1 != closing.end() && along_side(points.back(), *next, box); ++next) {
    points.push_back(*next);
  }
  points.insert(points.begin(), next, closing.end() - 1);
}

}  // namespace

PathRef GPS_bound_path_to(const PathRef& flat_path, const GPS_box& box) {
  if (flat_path->empty() || box.contains(flat_path->box())) return flat_path;
  PathRef bounded = GPS_new_path();
  Vec<GPS_point> points;
  GPS_point start, pen;
  const auto finish_subpath = [&](bool closed) {
    if (points.size() > 1 && !closed) add_closing_line(points, pen, start, box);
    if (!points.empty()) bounded->moveto(points[0]);
    for (size_t i = 1; i + closed < points.size(); i++) bounded->lineto(points[i]);
    if (closed) bounded->closepath();
    points.clear();
  };
  for (GPS_path_walk walk(*flat_path); const GPS_pathelement* element = walk.next();) {
    if (element->kind == SegmentKind::moveto) {
      finish_subpath(false);
      start = element->to;
      points.push_back(box.nearest(start));
    } else {
      add_pressed_line(points, element->from, element->to, box);
      if (element->kind == SegmentKind::closepath) finish_subpath(true);
    }
    pen = element->to;
  }
  finish_subpath(false);
  return bounded;
}

PathRef GPSboundpath(const PathRef& flat_path) {
  const GPS_gstate& state = gstate();
  const double reach_of_line = length(GPS_dtransform(state.ctm, {5 * state.line_width, 0}));
  const double margin = reach_of_line > 5 ? std::min(reach_of_line, kReach) : 5;
  const GPS_box device = GPS_bbox_intersection(state.device->bounds.box(), kReachBox);
  return GPS_bound_path_to(flat_path, device.grown(margin));
}

PathRef GPS_dashpath(const PathRef& flat_path) {
  if (flat_path->is_flat()) return flat_path;
  gps_message("GPS_dashpath: path has not been flattened.\n");
  return nullptr;
}

}  // namespace rip::plugin::trapper
