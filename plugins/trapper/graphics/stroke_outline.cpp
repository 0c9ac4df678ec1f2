// Strokes as outlines.
//
// A subpath's outline runs up its left side and, along the reversed lines, down the other. On the
// inner side of a turn it goes through the joint itself unless both lines are long enough for the
// short way. So it is the sum of a rectangle for each line and a wedge for each join, all turning
// the same way, and the nonzero rule gives their union however they overlap.
#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/arcs.h"
#include "plugins/trapper/graphics/stroke.h"
#include "plugins/trapper/graphics/stroke_lines.h"

namespace rip::plugin::trapper {
namespace {

constexpr double kLeastMiteredTurn = 2 * kRadiansPerDegree;

class Outliner {
 public:
  Outliner(GPS_path& outline, const GPS_gstate& state)
      : outline_(outline), state_(state), pen_(pen_to_device(state)) {}

  void add_subpath(std::span<StrokeLine> lines, bool closed, GPS_point start) {
    if (lines.empty()) {
      if (state_.line_cap == LineCap::round) add_disc(start);
      return;
    }
    const double turn_of_dot = closed ? turn_within_pen(lines) : 0;
    const bool is_dot = turn_of_dot != 0;
    if (turn_of_dot > 0) turn_back(lines);
    outline_.moveto(GPS_transform(pen_, lines[0].from + lines[0].left()));
    add_left_side(lines, closed);
    if (!is_dot) {
      turn_back(lines);
      if (closed) line_to(lines[0].from);
      line_to(lines[0].from + lines[0].left());
      add_left_side(lines, closed);
      if (closed) line_to(lines[0].from);
    }
    outline_.closepath();
  }

 private:
  static void turn_back(std::span<StrokeLine> lines) {
    std::ranges::reverse(lines);
    for (StrokeLine& line : lines) line = {line.to, line.from, -line.direction, line.length};
  }

  // Which way a convex ring turns that is so small that the pen fills it, or 0. The outline of its
  // inner side would only wind about in there.
  static double turn_within_pen(std::span<const StrokeLine> lines) {
    double around = 0, turn = 0, all_turns = 0;
    for (size_t i = 0; i < lines.size(); i++) {
      const double here = turn_between(lines[i], lines[(i + 1) % lines.size()]);
      around += lines[i].length;
      turn += here;
      all_turns += std::abs(here);
    }
    return lines.size() > 2 && around < 2 * kPi && all_turns < 2 * kPi + 1e-6 ? turn : 0;
  }

  void line_to(GPS_point p) { outline_.lineto(GPS_transform(pen_, p)); }

  void add_disc(GPS_point centre) {
    outline_.moveto(GPS_transform(pen_, centre + GPS_point{1, 0}));
    GPS_arc(outline_, pen_, centre, 1, 0, 2 * kPi);
    outline_.closepath();
  }

  // Clockwise about the end of a line, from its left side on.
  void add_arc(const StrokeLine& line, double sweep) {
    const double from = angle_of(line.left());
    GPS_arcn(outline_, pen_, line.to, 1, from, from - sweep);
  }

  void add_left_side(std::span<const StrokeLine> lines, bool closed) {
    for (size_t i = 1; i < lines.size(); i++) {
      poll_host();
      add_join(lines[i - 1], lines[i]);
    }
    if (!closed) return add_cap(lines.back());
    add_join(lines.back(), lines.front());
    line_to(lines[0].from + lines[0].left());
  }

  void add_join(const StrokeLine& in, const StrokeLine& out) {
    const GPS_point joint = in.to;
    double turn = turn_between(in, out);
    // A line that turns right back has two outer sides.
    if (turn > kPi - 1e-8) turn = -kPi;
    if (turn >= 0 && 2 * std::tan(turn / 2) <= std::min(in.length, out.length)) {
      return line_to(joint + miter_tip(in, turn));
    }
    if (turn < 0 && state_.line_join == LineJoin::round) return add_arc(in, -turn);
    if (turn <= -kLeastMiteredTurn && state_.line_join == LineJoin::miter &&
        within_miter_limit(turn, state_.miter_limit)) {
      return line_to(joint + miter_tip(in, turn));
    }
    line_to(joint + in.left());
    if (turn > 0) line_to(joint);
    line_to(joint + out.left());
  }

  void add_cap(const StrokeLine& line) {
    if (state_.line_cap == LineCap::round) return add_arc(line, kPi);
    const GPS_point end = state_.line_cap == LineCap::square ? line.to + line.direction : line.to;
    line_to(end + line.left());
    line_to(end - line.left());
  }

  GPS_path& outline_;
  const GPS_gstate& state_;
  const GPS_matrix pen_;
};

void add_slivers(GPS_path& outline, const GPS_path& flat_path) {
  for (GPS_path_walk walk(flat_path); const GPS_pathelement* line = walk.next();) {
    if (line->kind == SegmentKind::moveto) continue;
    outline.add_polygon(std::array{line->from, line->from, line->to, line->to});
  }
}

}  // namespace

PathRef GPS_strokeoutline_experimental(const GPS_path& flat_path, const GPS_gstate& state) {
  PathRef outline = GPS_new_path();
  if (state.line_width == 0) {
    add_slivers(*outline, flat_path);
    return outline;
  }
  Outliner outliner(*outline, state);
  for_each_stroked_subpath(flat_path, pen_to_device(state),
                           [&](std::span<StrokeLine> lines, bool closed, GPS_point start) {
                             outliner.add_subpath(lines, closed, start);
                           });
  return outline;
}

}  // namespace rip::plugin::trapper
