// Comparing each shape with the one before.
#include "core/dl/vignettes/vignette_shapes.h"

#include <algorithm>
#include <utility>

namespace rip {

namespace {

// The tolerance works in the inner box's favour, so two nearly equal boxes contain each other.
bool contains(const ps_box& outer, const ps_box& inner, ps_point tolerance) {
  return outer.x1 <= inner.x1 + tolerance.x && outer.y1 <= inner.y1 + tolerance.y &&
         outer.x2 >= inner.x2 - tolerance.x && outer.y2 >= inner.y2 - tolerance.y;
}

bool is_rectangle(FigureKind kind) {
  return kind == FigureKind::parallelogram || kind == FigureKind::upright_rectangle;
}

bool is_area(FigureKind kind) {
  return is_rectangle(kind) || kind == FigureKind::ellipse;
}

// Whichever way round they run.
bool related(const path_figure& a, const path_figure& b, FigureMatch how, FigureKind kind,
             const shape_tolerances& tolerances) {
  const bool coarse = kind == FigureKind::ellipse;
  // The comparison needs both figures to run the same way round, so the second is reversed, on a
  // copy, if it doesn't. All flags in `how` must come back, not just some of them.
  if (path_figure_is_clockwise(a) == path_figure_is_clockwise(b)) {
    return path_compare_transformed(a, b, how, coarse, tolerances) == how;
  }
  path_figure reversed = b;
  path_figure_reverse(reversed);
  return path_compare_transformed(a, reversed, how, coarse, tolerances) == how;
}

bool is_point(const subpath_record& subpath, const shape_tolerances& tolerances) {
  // Each point is held against the start and not against the one before, so small steps can't add
  // up to a real shape. Running off the end of the list means that none was too far away.
  const ps_point start = subpath.first->point();
  const path_segment* at = subpath.first;
  while (at && near(at->point(), start, tolerances.position)) at = at->next;
  return !at;
}

bool vignette_classify_ring(const vignette_shape& shape, FigureKind kind,
                            const shape_tolerances& tolerances) {
  return shape.has_hole() && is_area(kind) &&
         related(shape.outer, shape.inner, kFigureConcentric, kind, tolerances);
}

// A straight line is a rectangle, unless its ends are round.
FigureKind vignette_classify_stroke(const vignette_shape& shape) {
  constexpr uint8_t kRound = 1;
  // On a closed line the pen turns at the ends, so there the join decides about roundness and not
  // the cap.
  const bool square = (shape.outer.closed ? shape.pen.join : shape.pen.cap) != kRound;
  return path_is_line(shape.outer) && square ? FigureKind::line : FigureKind::other;
}

// Programs that write whole hundredths of a millimetre put each corner a little beside its place.
shape_tolerances rounded_corners(shape_tolerances tolerances) {
  tolerances.position = tolerances.position * 24;
  return tolerances;
}

bool is_quadrangle(const path_figure& figure) {
  return figure.count == 4 && std::ranges::none_of(figure.segments(), &figure_segment::curve);
}

FigureKind vignette_classify_area(const path_figure& figure, const shape_tolerances& tolerances) {
  const FigureKind kind = path_figure_kind(figure, tolerances);
  // The looser test is a second chance for quadrangles only. A kind found with the normal
  // tolerances stands, so an upright rectangle is not turned into a parallelogram, which
  // next_is_strip would treat differently.
  return kind == FigureKind::other && is_quadrangle(figure) &&
                 path_is_rectangle(figure, rounded_corners(tolerances))
             ? FigureKind::parallelogram
             : kind;
}

// A slanted one, whose corners are rounded. The cells of a drawn surface are about as long as wide.
bool is_next_strip(const path_figure& before, const path_figure& now,
                   const shape_tolerances& tolerances) {
  constexpr double kLong = 8;  // steps
  if (!is_quadrangle(before) || !is_quadrangle(now)) return false;
  const shape_tolerances rounded = rounded_corners(tolerances);
  const ps_point step = box_centre(now.box) - box_centre(before.box);
  // Every corner must have moved by the same step as the centre. Corners are compared by index, so
  // both figures have to begin at the same one and run the same way round.
  for (int i = 0; i < 4; ++i) {
    if (!near(now.all[i].from - before.all[i].from, step, rounded.position)) return false;
  }
  const double longest = std::max(length(now.all[0].chord()), length(now.all[1].chord()));
  // A copy in the same place is no strip. Of the others, a step of 10 needs a side longer than 80.
  return !near(step, {0, 0}, rounded.position) && longest > kLong * length(step) &&
         path_has_step_side(now, step, rounded);
}

bool same_pen(const vignette_pen& a, const vignette_pen& b) {
  const ps_matrix &m = a.matrix, &n = b.matrix;
  // The width is left out on purpose: strokes on top of each other differ in just that, and
  // vignette_compare_strokes looks at it separately.
  return a.cap == b.cap && a.join == b.join && m.a == n.a && m.b == n.b && m.c == n.c && m.d == n.d;
}

bool vignette_inside_clip(const path_figure& figure, const path_figure& rectangle) {
  // A share of the rectangle's side, as the test is made in its unit square: 0.001 on a side of
  // 1000.
  constexpr double kSlack = 1e-6;
  ps_matrix to_unit;
  auto inside = [&](ps_point point) {
    const ps_point unit = transform_point(point, to_unit);
    return std::min(unit.x, unit.y) >= -kSlack && std::max(unit.x, unit.y) <= 1 + kSlack;
  };
  // `inside` reads the matrix that path_frame fills in, so this has to come first. A rectangle
  // without a usable frame contains nothing.
  return path_frame(rectangle, to_unit) &&
         std::ranges::all_of(figure.segments(), [&](const figure_segment& segment) {
           // A curve stays within the hull of its end and control points, so testing these is
           // enough. The start is the end of the segment before.
           return inside(segment.to) && std::ranges::all_of(segment.controls, inside);
         });
}

}  // namespace

bool vignette_shape::read(const path_record& path, const shape_tolerances& tolerances) {
  const subpath_record *first = path.first_subpath, *second = first->next;
  // Shapes are read into the same two slots again and again, so what an earlier one left has to be
  // reset.
  nested = true;
  ring = second != nullptr;
  // A stroke may have only one subpath and a fill at most two.
  if (ring && (stroked || second->next)) return false;
  // A ring around a mere point is a disc.
  if (ring && is_point(*first, tolerances)) {
    ring = false;
    first = second;
  }
  if (!path_figure_read(*first, tolerances, outer)) return false;
  if (!stroked) path_figure_drop_tail(outer, tolerances);
  if (!ring) return true;
  if (!path_figure_read(*second, tolerances, inner)) return false;
  path_figure_drop_tail(inner, tolerances);
  // A path may give the hole first. From here on `outer` is the larger; whether the other really
  // lies within it is kept in `nested`, which is false for two figures that merely overlap.
  if (contains(inner.box, outer.box, tolerances.position)) std::swap(outer, inner);
  nested = contains(outer.box, inner.box, tolerances.position);
  return true;
}

void ShapeRun::begin() {
  // The shape that broke the last run is already in the other slot. Swapping the slots makes it
  // the first of the new run without copying it.
  last_ = 1 - last_;
  state_ = {};
  drifted_ = false;
  rest_.reset();
}

// Only to be called after continues() has said yes, as it takes over the state which that left in
// `tried_`.
void ShapeRun::accept() {
  // The first shape must be saved before the slots are swapped, since the next one to be read will
  // overwrite it.
  if (state_.count == 1) first_ = last();
  last_ = 1 - last_;
  state_ = tried_;
  ++state_.count;
}

// True in any case, so that a comparison can end with it.
bool ShapeRun::step(VignetteStep kind, uint8_t match) {
  tried_.step_kind = kind;
  tried_.match_flags = match;
  return true;
}

bool ShapeRun::next_is_strip(const shape_tolerances& tolerances) {
  // Once the run has settled on a step other than a move, the flags rule strips out.
  if (!(tried_.match_flags & kFigureMoved)) return false;
  if (tried_.kind == FigureKind::parallelogram)
    return is_next_strip(last().outer, next().outer, tolerances);
  const ps_box &before = last().outer.box, &now = next().outer.box;
  const ps_point step = box_centre(now) - box_centre(before);
  const ps_point growth = box_size(now) - box_size(before);
  // Half the sum of the sizes is how far apart the centres are when the strips just touch: 12 for
  // widths of 10 and 14. Less is an overlap, more than the tolerance beyond it a gap.
  const ps_point middle = (box_size(now) + box_size(before)) * 0.5, place = tolerances.position;
  const ps_point rounding = rounded_corners(tolerances).position;
  const auto stays = [](double moved, double grown, double tolerance) {
    return std::max(std::abs(moved), std::abs(grown)) < tolerance;
  };
  // They may overlap, so that no gap shows between them.
  const auto follows = [](double moved, double grown, double size, double tolerance,
                          double uneven) {
    return std::abs(moved) > tolerance && std::abs(moved) < size + tolerance &&
           std::abs(grown) < uneven;
  };
  // Strips go along one axis only: on the other neither place nor size may change. Along the way
  // their widths may differ by less than the rounding of corners allows.
  return (stays(step.x, growth.x, place.x) &&
          follows(step.y, growth.y, middle.y, place.y, rounding.y)) ||
         (stays(step.y, growth.y, place.y) &&
          follows(step.x, growth.x, middle.x, place.x, rounding.x));
}

// The first two shapes set the steps; behind a frame the next two set that of the size.
bool ShapeRun::steps_agree(const shape_tolerances& tolerances) {
  const ps_box &before = last().outer.box, &now = next().outer.box;
  const ps_point centre = box_centre(now) - box_centre(before);
  const ps_point size = box_size(now) - box_size(before);
  // What is learnt goes into `tried_`, so a shape that is refused leaves the run's steps alone.
  if (state_.count == 1) tried_.centre_step = centre;
  // From a frame to the first shape in it the size may change by any amount. The step between
  // shapes 2 and 3 therefore replaces it.
  if (state_.count == (state_.framed ? 2 : 1)) tried_.size_step = size;
  // Strips of uneven width fail the size test and get a second chance, but their centres have to
  // keep the step.
  return near(centre, tried_.centre_step, tolerances.centre) &&
         (near(size, tried_.size_step, tolerances.size) || next_is_strip(tolerances));
}

bool ShapeRun::vignette_match_frame(uint8_t match, const shape_tolerances& tolerances) {
  // A frame can only be the first shape, and must be a rectangle about the same centre as the
  // second.
  if (state_.count != 1 || !is_rectangle(tried_.kind) ||
      !near(tried_.centre_step, {0, 0}, tolerances.centre)) {
    return false;
  }
  // From now on the kind is that of the blend, so an ellipse may follow a rectangular frame.
  tried_.kind = path_figure_kind(next().outer, tolerances);
  tried_.framed = true;
  const bool fits =
      (match & kFigureIdentical) ||
      paths_share_midpoint(last().outer, next().outer, tolerances) != SharedMidpoint::none;
  return fits && is_area(tried_.kind) && step(VignetteStep::concentric, kFigureConcentric);
}

bool ShapeRun::vignette_compare_shapes(const shape_tolerances& tolerances) {
  const path_figure &before = last().outer, &now = next().outer;
  // Strips come first, because their uneven widths would not pass as moved copies below.
  if (is_rectangle(tried_.kind) && vignette_classify_area(now, tolerances) == tried_.kind &&
      next_is_strip(tolerances)) {
    return step(VignetteStep::move, kFigureMoved);
  }
  // Only the ways still open to the run are asked for. An identical shape is asked for as well, as
  // it is no step and can only be the first one on its frame.
  const uint8_t match = path_compare_transformed(before, now, tried_.match_flags | kFigureIdentical,
                                                 tried_.kind == FigureKind::ellipse, tolerances);
  if (!(match & kFigureIdentical)) {
    if ((match & kFigureMoved) && is_rectangle(tried_.kind) &&
        path_has_step_side(now, tried_.centre_step, tolerances)) {
      return step(VignetteStep::move, kFigureMoved);
    }
    // Concentric shapes have to go inwards. A second shape that is larger than the first can still
    // pass as a blend round its frame.
    if ((match & kFigureConcentric) && near(tried_.centre_step, {0, 0}, tolerances.centre) &&
        contains(before.box, now.box, tolerances.position)) {
      return step(VignetteStep::concentric, kFigureConcentric);
    }
  }
  return vignette_match_frame(match, tolerances);
}

// They leave no gap, so they may be of any width: programs make them wider where the colour hardly
// changes. Nor need they have one centre.
bool ShapeRun::vignette_compare_rings(const shape_tolerances& tolerances) {
  const vignette_shape &before = last(), &now = next();
  shape_tolerances anywhere = tolerances;
  // As wide as the ring's whole box, so that hole and outer edge may have different centres.
  anywhere.centre = box_size(before.outer.box);
  const auto is_ring = [&](const vignette_shape& shape) {
    return !shape.ring || vignette_classify_ring(shape, tried_.kind, anywhere);
  };
  const auto meet = [&](const path_figure& a, const path_figure& b) {
    return related(a, b, kFigureIdentical, tried_.kind, tolerances);
  };
  // Later on `before` has been through this test as `now`, so it is checked only at the second
  // shape.
  if (!is_area(tried_.kind) || (state_.count == 1 && !is_ring(before)) || !is_ring(now))
    return false;
  // Outwards, the new hole lies on the edge of the shape before; inwards, the new outer edge lies
  // on the hole before. The second shape settles the direction for the whole run.
  tried_.outwards = now.ring && meet(before.outer, now.inner);
  if (state_.count > 1 && tried_.outwards != state_.outwards) return false;
  if (!tried_.outwards && !(before.ring && meet(before.inner, now.outer))) return false;
  // A disc can only come last on the way inwards, and continues() then refuses anything more.
  tried_.complete = !now.ring;
  // Outwards, the first shape decides for good: a disc there leaves no hole. Inwards it is the
  // latest: three rings are hollow, and a disc after them ends that.
  tried_.hollow = tried_.outwards ? (state_.count == 1 ? before.ring : state_.hollow) : now.ring;
  return step(VignetteStep::ring, kFigureConcentric);
}

bool ShapeRun::vignette_compare_strokes(const shape_tolerances& tolerances) {
  const vignette_shape &before = last(), &now = next();
  if (!same_pen(before.pen, now.pen) || before.outer.closed != now.outer.closed) return false;
  const uint8_t match =
      path_compare_transformed(before.outer, now.outer, tried_.match_flags, false, tolerances);
  // The same line with a narrower pen lies in the middle of the one before. Only the identical
  // flag is kept, so the run can't turn into moving lines later.
  if ((match & kFigureIdentical) && now.pen.width < before.pen.width) {
    return step(VignetteStep::concentric, kFigureIdentical);
  }
  return (match & kFigureMoved) && tried_.kind == FigureKind::line &&
         !near(tried_.centre_step, {0, 0}, tolerances.position) &&
         stroke_has_step_width(now.outer, tried_.centre_step, now.pen.matrix, now.pen.width,
                               tolerances) &&
         step(VignetteStep::move, kFigureMoved);
}

bool ShapeRun::continues(const shape_tolerances& tolerances) {
  const vignette_shape &before = last(), &now = next();
  // Everything below works on this copy, and `state_` changes only in accept().
  tried_ = state_;
  if (before.stroked != now.stroked || state_.complete) return false;
  if (state_.count == 1) {
    tried_.kind = before.stroked ? vignette_classify_stroke(before)
                                 : vignette_classify_area(before.outer, tolerances);
  }
  // Rings go before steps_agree, as their widths and centres needn't keep to a step.
  if (before.ring || now.ring) return vignette_compare_rings(tolerances);
  if (!steps_agree(tolerances)) return false;
  if (now.stroked) return vignette_compare_strokes(tolerances);
  if (!is_area(tried_.kind) || !vignette_compare_shapes(tolerances)) return false;
  // Steps that each pass can still add up, so the centre is also held against the first shape's.
  // With a tolerance of 1 and 0.6 a step, the third shape is off by 1.2 and ends the run.
  drifted_ = tried_.step_kind == VignetteStep::concentric && state_.count > 1 &&
             !near(box_centre(first_.outer.box), box_centre(now.outer.box), tolerances.centre);
  return !drifted_;
}

bool ShapeRun::next_surrounds(const shape_tolerances& tolerances) const {
  const vignette_shape &now = shapes_[1 - last_], &rings = outermost();
  const auto is_edge = [&](const path_figure& figure) {
    return related(rings.outer, figure, kFigureIdentical, state_.kind, tolerances);
  };
  // Either edge of the new ring may lie on the outermost edge of the run. The kind comes from
  // `state_`, since `tried_` may hold that of a shape that was refused.
  return now.ring && now.has_hole() && (is_edge(now.inner) || is_edge(now.outer));
}

bool ShapeRun::next_fills_middle(const shape_tolerances& tolerances) const {
  const vignette_shape &now = shapes_[1 - last_], &rings = innermost();
  // Only a shape without a hole, whose edge is that of the innermost hole, closes the middle. If
  // the run has a disc there, nothing is left to fill.
  return !now.ring && rings.ring &&
         related(rings.inner, now.outer, kFigureIdentical, state_.kind, tolerances);
}

bool ShapeRun::next_is_inside(const path_figure& rectangle) {
  return vignette_inside_clip(next().outer, rectangle);
}

bool ShapeRun::all_are_inside(const path_figure& rectangle) const {
  // Strips between the two ends lie between them, and a rectangle that holds both ends holds those
  // too. In a run of one, accept() has not set `first_` yet, so it isn't read.
  return vignette_inside_clip(last().outer, rectangle) &&
         (state_.count == 1 || vignette_inside_clip(first_.outer, rectangle));
}

}  // namespace rip
