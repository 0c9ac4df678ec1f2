// Recognising and comparing figures.
#include "core/graphics/paths/path_figure.h"

#include <algorithm>
#include <cmath>

namespace rip {

namespace {

// Reduces subpaths to short lists of segments, then recognises figures and compares them within
// tolerances. path_figure_read or path_figure_of_corners fills a path_figure. The tests for
// rectangles, ellipses and rounded rectangles work on chords, where opposite ones must cancel, so
// these figures may be turned or skewed. To compare two figures, frame_of gives each its own axes,
// and the map between the two frames shows whether one is turned, resized or mirrored against the
// other. The remaining functions measure sides and stroke widths against a step, or look for
// corners in the middle of a side.
constexpr double kParallel = 1e-6;

// For what is measured between two points, of which each may be off.
ps_point for_sides(ps_point tolerance) {
  return tolerance * 2;
}

// The first segment starts the box afresh, so setting the count to 0 is enough to refill a figure.
// Control points count too, which can make the box larger than the curve itself. The room in the
// array is not checked here; callers must see to it.
void add_segment(path_figure& figure, const figure_segment& segment) {
  ps_box& box = figure.box;
  if (figure.count == 0) box = {segment.from.x, segment.from.y, segment.from.x, segment.from.y};
  auto include = [&box](ps_point p) {
    box = {std::min(box.x1, p.x), std::min(box.y1, p.y), std::max(box.x2, p.x),
           std::max(box.y2, p.y)};
  };
  include(segment.to);
  if (segment.curve) std::ranges::for_each(segment.controls, include);
  figure.all[figure.count++] = segment;
}

bool has_four(const path_figure& figure, bool curves) {
  return figure.count == 4 &&
         std::ranges::count(figure.segments(), curves, &figure_segment::curve) == 4;
}

// Needs four segments. Chords of (10, 0), (0, 5), (-10, 0) and (0, -5) pass, and so do those of
// any parallelogram.
bool opposite_sides_cancel(const path_figure& figure, const shape_tolerances& tolerances) {
  auto cancels = [&](int i) {
    return near(figure.all[i].chord(), figure.all[i + 2].chord() * -1,
                for_sides(tolerances.position));
  };
  return cancels(0) && cancels(1);
}

// Programs differ in how long they make the handles of a quarter circle.
bool is_handle(ps_point handle, ps_point axis, ps_point tolerance) {
  const double square = dot(axis, axis);
  if (square == 0) return false;
  // The share is the handle's length along the axis. For an axis of (100, 0), a handle of (55.2,
  // 0) lies within the range and fits exactly, while (60, 0) is held against (55.5, 0) and passes
  // only if the tolerance spans 4.5.
  const double share = dot(handle, axis) / square;
  return near(handle, axis * std::clamp(share, 0.55, 0.555), tolerance);
}

// Opposite corners are the same curve, turned half round.
bool path_arcs_match(const figure_segment& arc, const figure_segment& opposite,
                     ps_point tolerance) {
  return near(arc.controls[0] - arc.from, opposite.from - opposite.controls[0], tolerance) &&
         near(arc.controls[1] - arc.to, opposite.to - opposite.controls[1], tolerance);
}

// A path that begins in the middle of a side has that in two pieces.
bool segments_proportional(const figure_segment& a, const figure_segment& b, ps_point tolerance) {
  // The second chord is scaled to the length of the first, so only direction and sense matter: (6,
  // 0) becomes (4, 0) beside a chord of (4, 0), but (-6, 0) does not match.
  return !a.curve && !b.curve &&
         near(b.chord() * (length(a.chord()) / length(b.chord())), a.chord(), tolerance);
}

// Sides and corners in turn, beginning with a side.
bool sides_and_corners(const path_figure& figure, const shape_tolerances& tolerances,
                       figure_segment (&parts)[8]) {
  if (figure.count != 8 &&
      (figure.count != 9 ||
       !segments_proportional(figure.all[8], figure.all[0], tolerances.centre)))
    return false;
  std::copy_n(figure.all, 8, parts);
  // The ninth segment leads into the first, so the joined side starts where the ninth does.
  if (figure.count == 9) parts[0].from = figure.all[8].from;
  // Curves can only be corners. With straight corners the longer set counts as the sides: lengths
  // of 2, 20, 2 and 10 give 4 against 30, so the parts move up by one.
  auto extent = [&](int i) { return length(parts[i].chord()) + length(parts[i + 2].chord()); };
  if (parts[0].curve || (!parts[1].curve && extent(1) > extent(0)))
    std::rotate(parts, parts + 1, parts + 8);
  // Each part must cancel the one four places on. Curves may stand at odd places only, and there
  // either all parts are curves or none is.
  for (int i = 0; i < 8; ++i) {
    if (parts[i].curve != (i % 2 && parts[1].curve) ||
        !near(parts[i].chord(), parts[(i + 4) % 8].chord() * -1, for_sides(tolerances.position)))
      return false;
  }
  return true;
}

// The two directions; for a line the second is its normal.
bool frame_of(const path_figure& figure, ps_matrix& frame) {
  for (const figure_segment& segment : figure.segments()) {
    const ps_point first = figure.all[0].chord() * -1, second = segment.chord();
    // Parallel chords span no plane, and a frame made of them would have no inverse. The search
    // goes on to the first segment that leads in another direction.
    if (std::abs(cross(first, second)) < kParallel) continue;
    // For the corners (0, 0), (10, 0), (10, 5) the origin is (10, 0) and the axes are (-10, 0) and
    // (0, 5), both leading away from that corner.
    frame = make_matrix(first.x, first.y, second.x, second.y, segment.from.x, segment.from.y);
    return true;
  }
  const figure_segment& line = figure.all[0];
  const ps_point along = line.chord();
  frame = make_matrix(along.x, along.y, -along.y, along.x, line.from.x, line.from.y);
  return length(along) > 0;
}

double shorter_side(const ps_matrix& frame) {
  return std::min(length({frame.a, frame.b}), length({frame.c, frame.d}));
}

// Whether they are the same when each is seen in its own frame. `map` takes the one to the other.
bool same_but_for_frame(const path_figure& a, const path_figure& b, ps_point tolerance,
                        ps_matrix& map) {
  ps_matrix frame_a, frame_b, unit_a, unit_b;
  if (a.count != b.count || !frame_of(a, frame_a) || !frame_of(b, frame_b) ||
      !matrix_inverse(frame_a, unit_a) || !matrix_inverse(frame_b, unit_b)) {
    return false;
  }
  // The points compared below are in units of the frames, so the device tolerance is divided by
  // the shortest axis of either: 0.01 with an axis of 10 becomes 0.001.
  tolerance = tolerance * (1 / std::min(shorter_side(frame_a), shorter_side(frame_b)));
  for (int i = 0; i < a.count; ++i) {
    const figure_segment &one = a.all[i], &other = b.all[i];
    // Each point is measured from the start of its own segment, so the place of the figure doesn't
    // matter and small errors don't add up along it.
    auto agree = [&](ps_point p, ps_point q) {
      return near(transform_vector(p - one.from, unit_a), transform_vector(q - other.from, unit_b),
                  tolerance);
    };
    if (one.curve != other.curve || !agree(one.to, other.to)) return false;
    if (one.curve &&
        !(agree(one.controls[0], other.controls[0]) && agree(one.controls[1], other.controls[1]))) {
      return false;
    }
  }
  // Into the unit frame of the first figure, then out through the frame of the second.
  matrix_mult(unit_a, frame_b, map);
  return true;
}

bool covers_step(ps_point side, ps_point step, const shape_tolerances& tolerances) {
  const ps_point sides = for_sides(tolerances.position), tolerance = {sides.x + 1, sides.y + 1};
  // A longer side is cut to the length of the step, so (30, 0) covers a step of (10, 0) in either
  // sense. A shorter one is not stretched and passes only if the tolerance, widened by one device
  // unit, makes up the difference.
  if (length(side) > length(step)) side = side * (length(step) / length(side));
  return near(side, step, tolerance) || near(side * -1, step, tolerance);
}

bool has_corner_on_side(const path_figure& figure, const figure_segment& side, ps_point tolerance) {
  const ps_point* handles = side.controls;
  // This is the point of a Bézier curve at its half. A straight segment holds its own ends as
  // controls, so the same formula gives (4 from + 4 to) / 8, the middle of the line.
  const ps_point middle = {(side.from.x + side.to.x + 3 * (handles[0].x + handles[1].x)) / 8,
                           (side.from.y + side.to.y + 3 * (handles[0].y + handles[1].y)) / 8};
  return std::ranges::any_of(figure.segments(), [&](const figure_segment& segment) {
    return near(segment.from, middle, tolerance);
  });
}

}  // namespace

shape_tolerances shape_tolerances_for(const ps_matrix& m) {
  // The tolerances follow the scale of the matrix, separately for device x and y. For the identity
  // the unit is 1.25, and the three come to 0.00125, 0.0075 and 0.075.
  const ps_point unit = {1.25 * (std::abs(m.a) + std::abs(m.c)),
                         1.25 * (std::abs(m.b) + std::abs(m.d))};
  return {unit * 0.001, unit * 0.006, unit * 0.06};
}

bool path_figure_read(const subpath_record& subpath, const shape_tolerances& tolerances,
                      path_figure& figure) {
  figure.count = 0;
  figure.closed = false;
  ps_point from = subpath.first->point();
  for (const path_segment* at = subpath.first->next; at; at = at->next) {
    if (at->type == seg_conic) return false;
    figure_segment segment = {from, at->point(), {from, at->point()}, at->type == seg_curveto};
    if (segment.curve) {
      // A curve takes up three path segments, so the walk skips to the last of them.
      segment = {from, at->next->next->point(), {at->point(), at->next->point()}, true};
      at = at->next->next;
    }
    // Set before short segments are dropped, so that a closepath which goes nowhere still marks
    // the figure as closed.
    figure.closed = at->type == seg_closepath;
    auto stays = [&](ps_point p) { return near(p, from, tolerances.position); };
    // `from` stays put when a segment is dropped, so a run of tiny steps is kept once it has led
    // far enough. A curve that returns to its start is kept if a handle leaves it.
    if (stays(segment.to) && std::ranges::all_of(segment.controls, stays)) continue;
    if (figure.count == path_figure::kMostSegments) return false;
    add_segment(figure, segment);
    from = segment.to;
  }
  return figure.count > 0;
}

void path_figure_of_corners(const ps_point (&corners)[4], path_figure& figure) {
  figure.count = 0;
  figure.closed = true;
  for (int i = 0; i < 4; ++i) {
    const ps_point from = corners[i], to = corners[(i + 1) % 4];
    add_segment(figure, {from, to, {from, to}, false});
  }
}

void path_figure_drop_tail(path_figure& figure, const shape_tolerances& tolerances) {
  const std::span<const figure_segment> segments = figure.segments();
  if (segments.size() < 3 || segments.front().curve || segments.back().curve ||
      !near(segments.front().to, segments.back().from, for_sides(tolerances.position))) {
    return;
  }
  // The segments are read from a copy, since add_segment writes over the same array. Adding them
  // again also rebuilds the box without the two that are dropped.
  const path_figure whole = figure;
  figure.count = 0;
  for (const figure_segment& segment : whole.segments().subspan(1, segments.size() - 2))
    add_segment(figure, segment);
}

// Turning the order round isn't enough: each segment must also swap its ends and its handles, or
// the chords would still point the old way. The box stays valid.
void path_figure_reverse(path_figure& figure) {
  std::reverse(figure.all, figure.all + figure.count);
  for (figure_segment& segment : std::span(figure.all, size_t(figure.count))) {
    std::swap(segment.from, segment.to);
    std::swap(segment.controls[0], segment.controls[1]);
  }
}

// Only the turn between the first two chords is looked at, so the answer holds for the whole
// figure only where that turns one way throughout.
bool path_figure_is_clockwise(const path_figure& figure) {
  return figure.count > 1 && cross(figure.all[0].chord(), figure.all[1].chord()) > 0;
}

// There, and back by the close.
bool path_is_line(const path_figure& figure) {
  return figure.count == 2 && !figure.all[0].curve && !figure.all[1].curve;
}

bool path_is_rectangle(const path_figure& figure, const shape_tolerances& tolerances) {
  return has_four(figure, false) && opposite_sides_cancel(figure, tolerances);
}

bool path_is_ellipse(const path_figure& figure, const shape_tolerances& tolerances) {
  if (!has_four(figure, true) || !opposite_sides_cancel(figure, tolerances)) return false;
  const ps_point first = figure.all[0].from, opposite = figure.all[2].from;
  const ps_point centre = {(first.x + opposite.x) / 2, (first.y + opposite.y) / 2};
  const ps_point tolerance = for_sides(tolerances.position);
  // In an ellipse, even a skewed one, the handle at each end of a quarter runs parallel to the
  // radius of the other end. For a circle of radius 100 about the origin, the arc from (100, 0) to
  // (0, 100) starts with a handle near (0, 55.2).
  return std::ranges::all_of(figure.segments(), [&](const figure_segment& arc) {
    return is_handle(arc.controls[0] - arc.from, arc.to - centre, tolerance) &&
           is_handle(arc.controls[1] - arc.to, arc.from - centre, tolerance);
  });
}

bool path_is_rounded_rectangle(const path_figure& figure, const shape_tolerances& tolerances,
                               rounded_rectangle& rounded) {
  figure_segment parts[8];
  if (!sides_and_corners(figure, tolerances, parts)) return false;
  const ps_point first = parts[0].chord(), second = parts[2].chord(), corner = parts[1].chord();
  const double area = cross(first, second);
  if (std::abs(area) < kParallel) return false;
  // Splits the corner's chord into a part along each side. Sides of (80, 0) and (0, 40) with a
  // corner of (10, 10) give a share of 400 / 3200, so a is (10, 0) and b is (0, 10).
  const ps_point a = first * (cross(corner, second) / area), b = corner - a;
  const ps_point tolerance = for_sides(tolerances.position);
  // The next corner must be cut by the same amounts, here (-10, 10). The other two are settled
  // already, as opposite parts cancel.
  if (!near(parts[3].chord(), b - a, tolerance * 2)) return false;
  rounded = {Corners::lines, {first, second}, {a, b}};
  if (!parts[1].curve) return true;
  auto is_quarter = [&](const figure_segment& arc, ps_point in, ps_point out) {
    return is_handle(arc.controls[0] - arc.from, in, tolerance) &&
           is_handle(arc.to - arc.controls[1], out, tolerance);
  };
  const bool elliptic = is_quarter(parts[1], a, b) && is_quarter(parts[3], b, a * -1);
  rounded.corners = elliptic ? Corners::elliptic : Corners::curves;
  // `rounded` is filled in by now, but counts only if this holds too.
  return path_arcs_match(parts[1], parts[5], tolerance) &&
         path_arcs_match(parts[3], parts[7], tolerance);
}

FigureKind path_figure_kind(const path_figure& figure, const shape_tolerances& tolerances) {
  if (path_is_line(figure)) return FigureKind::line;
  if (path_is_ellipse(figure, tolerances)) return FigureKind::ellipse;
  if (!path_is_rectangle(figure, tolerances)) return FigureKind::other;
  const ps_point first = figure.all[0].chord(), second = figure.all[1].chord();
  // Mixing the coordinates tests both sides at once: the first line asks for an upright first side
  // and a level second one, the next line for the reverse.
  const bool upright = near({first.x, second.y}, {0, 0}, tolerances.position) ||
                       near({second.x, first.y}, {0, 0}, tolerances.position);
  return upright ? FigureKind::upright_rectangle : FigureKind::parallelogram;
}

bool path_frame(const path_figure& figure, ps_matrix& to_unit) {
  return frame_of(figure, to_unit) && matrix_inverse(to_unit, to_unit);
}

uint8_t path_compare_transformed(const path_figure& a, const path_figure& b, uint8_t wanted,
                                 bool coarse_centre, const shape_tolerances& tolerances) {
  ps_matrix map;
  if (!same_but_for_frame(a, b, for_sides(tolerances.size), map)) return 0;
  // A turn or a skew is reported whether or not it is in `wanted`; only the results further down
  // are masked.
  if (std::abs(map.b) >= 0.01 || std::abs(map.c) >= 0.01) return kFigureTurned;
  if (map.a < 0 || map.d < 0) return 0;
  const bool same_size = near(box_size(a.box), box_size(b.box), for_sides(tolerances.position));
  const bool same_centre = near(box_centre(a.box), box_centre(b.box),
                                for_sides(coarse_centre ? tolerances.centre : tolerances.position));
  // An identical figure also counts as moved and as concentric, so a caller finds whichever of
  // these it asked for.
  const int all = (same_size && same_centre ? kFigureIdentical : 0) |
                  (same_size ? kFigureMoved : 0) | (same_centre ? kFigureConcentric : 0);
  return static_cast<uint8_t>(all & wanted);
}

bool path_has_step_side(const path_figure& figure, ps_point step,
                        const shape_tolerances& tolerances) {
  return figure.count > 1 && (covers_step(figure.all[0].chord(), step, tolerances) ||
                              covers_step(figure.all[1].chord(), step, tolerances));
}

StrokeWidths stroke_widths(const figure_segment& line, const ps_matrix& pen, double width) {
  ps_matrix to_user;
  if (!matrix_inverse(pen, to_user)) return {};
  // The right angle between line and width holds in user space only, so the direction goes there,
  // is scaled and turned, and comes back. With a pen that doubles x, a width of 3 and a chord of
  // (20, 0), the results are (6, 0) and (0, 3).
  ps_point along = transform_vector(line.chord(), to_user);
  along = along * (width / length(along));
  return {transform_vector(along, pen), transform_vector({-along.y, along.x}, pen)};
}

bool stroke_has_step_width(const path_figure& line, ps_point step, const ps_matrix& pen,
                           double width, const shape_tolerances& tolerances) {
  const ps_point across = stroke_widths(line.all[0], pen, width).across;
  // A width of zero, as from a pen without an inverse, must not pass for covering a very small
  // step.
  return length(across) > 0 && covers_step(across, step, tolerances);
}

SharedMidpoint paths_share_midpoint(const path_figure& first, const path_figure& second,
                                    const shape_tolerances& tolerances) {
  // The two figures are not treated alike: the second offers its first segment, the first its last
  // one. If both have a corner in the middle, the side of the second wins.
  if (has_corner_on_side(first, second.all[0], tolerances.position))
    return SharedMidpoint::on_side_of_second;
  return has_corner_on_side(second, first.all[first.count - 1], tolerances.position)
             ? SharedMidpoint::on_side_of_first
             : SharedMidpoint::none;
}

}  // namespace rip
