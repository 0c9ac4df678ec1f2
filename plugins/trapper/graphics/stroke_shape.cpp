// Strokes as pixels: a quadrilateral for each line, and wedges, discs and squares between them.
#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/arcs.h"
#include "plugins/trapper/graphics/stroke.h"
#include "plugins/trapper/graphics/stroke_lines.h"

namespace rip::plugin::trapper {
namespace {

// Joins and caps are worked out in the pen's space, where half the line width is 1, and only the
// finished corners go to the device. The target and the state are held by reference and must
// outlive the pen.
struct Pen {
  GPS_span_target& target;
  const GPS_gstate& state;
  GPS_matrix matrix;

  GPS_point device(GPS_point p) const { return GPS_transform(matrix, p); }
  void quad(GPS_point a, GPS_point b, GPS_point c, GPS_point d) const {
    GPS_quad_render(target, {device(a), device(b), device(c), device(d)});
  }
};

void GPS_dot_shape(const Pen& pen, GPS_point centre) {
  const PathRef disc = GPS_new_path();
  // The circle has radius 1 in the pen's space; the matrix gives it the line's width and any
  // distortion.
  GPS_arc(*disc, pen.matrix, centre, 1, 0, 2 * kPi);
  GPS_fill_path_shape(pen.target, disc, FillRule::nonzero, pen.state.flatness);
}

void draw_join(const Pen& pen, const StrokeLine& in, const StrokeLine& out) {
  const GPS_point joint = in.to;
  if (pen.state.line_join == LineJoin::round) return GPS_dot_shape(pen, joint);
  const double turn = turn_between(in, out);
  // A positive turn goes left and leaves the gap on the right. Going along (1, 0) and then (0, 1),
  // the outer corners are (0, -1) and (1, 0) from the joint, and the miter's tip is (1, -1).
  const double outside = turn > 0 ? -1 : 1;
  const GPS_point before = joint + in.left() * outside, after = joint + out.left() * outside;
  if (pen.state.line_join == LineJoin::miter && within_miter_limit(turn, pen.state.miter_limit)) {
    pen.quad(joint, after, joint + miter_tip(in, turn) * outside, before);
  } else {
    // A miter beyond its limit ends up here too, as a bevel.
    render_triangle(pen.target, {pen.device(joint), pen.device(after), pen.device(before)});
  }
}

// `outwards` has length 1, so a square cap reaches half the line width past the end. Other caps
// than round and square add nothing.
void draw_cap(const Pen& pen, GPS_point end, GPS_point outwards) {
  const GPS_point side = turned_left(outwards);
  if (pen.state.line_cap == LineCap::round) GPS_dot_shape(pen, end);
  if (pen.state.line_cap == LineCap::square) {
    pen.quad(end + side, end + side + outwards, end - side + outwards, end - side);
  }
}

}  // namespace

void GPS_stroke_shape(GPS_span_target& target, const GPS_path& flat_path, const GPS_gstate& state) {
  const Pen pen = {target, state, pen_to_device(state)};
  // A width of 0 makes the matrix singular, and for_each_stroked_subpath would then draw nothing,
  // so such lines are drawn without a pen.
  if (GPS_matrix_magnification(pen.matrix) < 1e-9) return GPS_zerostroke_shape(target, flat_path);
  const auto draw = [&](std::span<const StrokeLine> lines, bool closed, GPS_point start) {
    if (lines.empty() && state.line_cap == LineCap::round) GPS_dot_shape(pen, start);
    for (size_t i = 0; i < lines.size(); i++) {
      poll_host();
      const StrokeLine& line = lines[i];
      const GPS_point side = line.left();
      pen.quad(line.to - side, line.to + side, line.from + side, line.from - side);
      // The remainder joins the last line of a closed subpath to its first.
      if (closed || i + 1 < lines.size()) draw_join(pen, line, lines[(i + 1) % lines.size()]);
    }
    if (closed || lines.empty()) return;
    // The first line's direction is negated, since this cap faces backwards.
    draw_cap(pen, lines.front().from, -lines.front().direction);
    draw_cap(pen, lines.back().to, lines.back().direction);
  };
  for_each_stroked_subpath(flat_path, pen.matrix, draw);
}

void GPS_zerostroke_shape(GPS_span_target& target, const GPS_path& flat_path) {
  for (GPS_path_walk walk(flat_path); const GPS_pathelement* line = walk.next();) {
    if (line->kind == SegmentKind::moveto) continue;
    // Doubled corners make a quadrilateral without width, which still covers the pixels that its
    // edge touches.
    GPS_quad_render(target, {line->to, line->to, line->from, line->from});
  }
}

}  // namespace rip::plugin::trapper
