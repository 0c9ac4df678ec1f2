// From paths to contours and back.
#include "plugins/trapper/primitives/data/edit_path.h"

#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/primitives/ve_error.h"

namespace rip::plugin::trapper {
namespace {

// A contour must have been begun by a moveto, since a curve writes its first control point into
// the point before it. Both handles start at the location, which means none.
void add_point(VeContour& contour, const GPS_pathelement& element) {
  VeTripPoint point = {element.to, element.to, element.to};
  if (element.kind == SegmentKind::curveto) {
    contour.points.back().out_handle = element.control1;
    point.in_handle = element.control2;
  }
  // A line of no length is dropped, so that it adds no second point at the same place; a curve
  // that returns to its start is kept.
  if (element.kind != SegmentKind::lineto || element.to != element.from) {
    contour.points.push_back(point);
  }
}

void finish_contour(VeEditPath& path) {
  if (path.empty()) return;
  VeContour& contour = path.back();
  Vec<VeTripPoint>& points = contour.points;
  // A single curve that comes back to its start needs both of its ends.
  if (points.size() > 2 && points.back().location == points.front().location) {
    // Points A, B, C, A become a closed A, B, C. The last point's incoming handle moves to the
    // first, or a closing curve would lose its shape.
    contour.closed = true;
    points.front().in_handle = points.back().in_handle;
    points.pop_back();
  }
  if (points.size() < 2) path.pop_back();
}

void vePathArcDraw(const VeTripPoint& from, const VeTripPoint& to) {
  poll_host();
  // One handle is enough for a curve: the missing one equals its location and serves as a control
  // point.
  ve_check(from.has_out_handle() || to.has_in_handle()
               ? GPScurveto(from.out_handle, to.in_handle, to.location)
               : GPSlineto(to.location));
}

}  // namespace

bool VeTripPoint::is_smooth() const {
  if (!has_in_handle() || !has_out_handle()) return false;
  const GPS_point in = location - in_handle, out = out_handle - location;
  // The angle between both directions: in (1, 0) and out (2, 0) give 0, but out (-1, 0) turns back
  // and gives pi.
  return std::abs(std::atan2(cross(in, out), dot(in, out))) < 0.00001;
}

VeEditPath veMakeEditPathDataFromGPSPath() {
  if (GPSpathsize() < 2) ve_fail(VE_NULL_PATH);
  VeEditPath path;
  ve_check(GPSpathforall([&](const GPS_pathelement& element) {
    if (element.kind == SegmentKind::moveto) {
      finish_contour(path);
      path.emplace_back();
    }
    if (element.kind == SegmentKind::closepath) {
      path.back().closed = true;
    } else {
      add_point(path.back(), element);
    }
  }));
  finish_contour(path);
  return path;
}

void veDrawContour(const VeContour& contour) {
  const Vec<VeTripPoint>& points = contour.points;
  if (points.size() < 2) ve_fail(VE_INVALID_CONTOUR);
  GPSmoveto(points.front().location);
  for (size_t i = 1; i < points.size(); i++) vePathArcDraw(points[i - 1], points[i]);
  if (!contour.closed) return;
  // The closing side may be a curve, which closepath alone would replace by a straight line.
  vePathArcDraw(points.back(), points.front());
  GPSclosepath();
}

}  // namespace rip::plugin::trapper
