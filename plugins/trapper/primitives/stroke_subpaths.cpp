// The two strokers of the renderer.
#include "plugins/trapper/primitives/stroke_subpaths.h"

#include "plugins/trapper/graphics/paint.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/stroke_lines.h"
#include "plugins/trapper/primitives/ve_error.h"

namespace rip::plugin::trapper {
namespace {

// Strokes the current path one subpath at a time. The path is copied in user space and rebuilt
// piece by piece as the current path; a moveto strokes the piece before it, and the end of the
// walk strokes the last. The test variant first deals with miters that are too long, by dots or by
// round joins, and then runs the plain one.
bool coincide(GPS_point a, GPS_point b) {
  return std::abs(a.x - b.x) < 5e-6 && std::abs(a.y - b.y) < 5e-6;
}

void roundjoin(GPS_point joint) {
  // The dot has a path of its own, because the current one is still being walked.
  const Setting own_path(gstate().path, GPS_new_path());
  const Setting cap(gstate().line_cap, LineCap::round);
  GPSmoveto(joint);
  // A line of no length with round caps paints a disc as wide as the line.
  ve_check(GPSlineto(joint));
  ve_check(GPSstroke());
}

void draw_dots_at_long_miters() {
  GPS_point direction;  // of the line before; none after a moveto or a curve
  ve_check(GPSpathforall([&](const GPS_pathelement& element) {
    const GPS_point next = element.to - element.from;
    if (element.kind != SegmentKind::lineto) {
      direction = {};
    } else if (next != GPS_point()) {
      // The signed angle between the lines: 0 is straight on, and (1, 0) followed by (0, 1) gives
      // a quarter turn.
      const double turn = std::atan2(cross(direction, next), dot(direction, next));
      if (direction != GPS_point() && !within_miter_limit(turn, gstate().miter_limit)) {
        roundjoin(element.from);
      }
      // Lines of no length don't get here, so the corner is measured between the real lines around
      // them.
      direction = next;
    }
  }));
}

}  // namespace

void veStrokePathIndividually(bool close) {
  // Taken before GPSnewpath drops it.
  const PathRef whole = ve_checked(GPS_user_space_path());
  GPSnewpath();
  GPS_point first, last;
  const auto finish_subpath = [&] {
    // A lone moveto has nothing to stroke.
    if (GPSpathsize() < 2) return GPSnewpath();
    if (close && coincide(first, last)) GPSclosepath();
    ve_check(GPSstroke());
  };
  for (GPS_path_walk walk(*whole); const GPS_pathelement* element = walk.next();) {
    switch (element->kind) {
      case SegmentKind::moveto:
        // Must come before `first` changes, as the closing test still needs the start of the old
        // subpath.
        finish_subpath();
        first = element->to;
        GPSmoveto(first);
        break;
      case SegmentKind::lineto:
        GPSlineto(element->to);
        break;
      case SegmentKind::curveto:
        GPScurveto(element->control1, element->control2, element->to);
        break;
      case SegmentKind::closepath:
        GPSclosepath();
        break;
    }
    last = element->to;
  }
  finish_subpath();
}

void veStrokePathIndividuallyTest(bool close) {
  // Set to its own value just so that it is put back at the end, whatever happens below.
  const Setting join(gstate().line_join, gstate().line_join);
  if (gstate().line_join == LineJoin::miter) {
    // A miter is at least as long as the line is wide, so with such a limit no real corner keeps
    // one.
    if (gstate().miter_limit <= 1) {
      gstate().line_join = LineJoin::round;
    } else {
      draw_dots_at_long_miters();
    }
  }
  veStrokePathIndividually(close);
}

}  // namespace rip::plugin::trapper
