// Outlines from the first and the last shape of a run.
#include "core/dl/vignettes/vignette_outline.h"

#include <algorithm>
#include <cstring>

#include "core/dl/step_matrix.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_shape.h"
#include "memory/mm.h"

namespace rip {

namespace {

using Corners4 = ps_point[4];

// Of a rectangle, or of what a straight stroke paints.
void strip_corners(const vignette_shape& shape, Corners4& corners) {
  // The four corners are where the figure's segments start, so a filled figure has to have four of
  // them. Callers take corners 0 to 1 and 1 to 2 as neighbouring sides.
  if (!shape.stroked) {
    for (int i = 0; i < 4; ++i) corners[i] = shape.outer.all[i].from;
    return;
  }
  constexpr uint8_t kProjecting = 2;
  const figure_segment& line = shape.outer.all[0];
  const StrokeWidths widths = stroke_widths(line, shape.pen.matrix, shape.pen.width / 2);
  // A closed line has joins at its ends and no caps, so the cap style counts only for an open one.
  const bool projects = !shape.outer.closed && shape.pen.cap == kProjecting;
  const ps_point cap = widths.along * (projects ? 1 : 0);
  // The corners go round the strip, so side 0 to 1 runs along the line and side 1 to 2 across it.
  // For a line from (0, 0) to (100, 0) with `across` (0, 5) and no projecting cap they are (0,
  // -5), (100, -5), (100, 5) and (0, 5).
  corners[0] = line.from - cap - widths.across;
  corners[1] = line.to + cap - widths.across;
  corners[2] = line.to + cap + widths.across;
  corners[3] = line.from - cap + widths.across;
}

// The rear corners of the first strip and the front ones of the last, which is a moved copy.
void vignette_hull_path(const ShapeRun& shapes, Corners4& hull) {
  Corners4 last;
  strip_corners(shapes.first(), hull);
  strip_corners(shapes.last(), last);
  const ps_point step = shapes.centre_step();
  const ps_point sides[] = {hull[1] - hull[0], hull[2] - hull[1]};
  const int side = more_parallel(sides[0], sides[1], step);
  // `front` is the first of the two neighbouring corners that lead. With corners (0, 0), (10, 0),
  // (10, 100), (0, 100) and a step of (10, 0), side 0 runs with the step, so corners 1 and 2 come
  // from the last strip. A step of (-10, 0) gives 3, and corners 3 and 0 are taken. This holds
  // only while both strips list their corners in the same order.
  const int front = dot(sides[side], step) > 0 ? side + 1 : side + 3;
  for (int corner : {front % 4, (front + 1) % 4}) hull[corner] = last[corner];
}

// ---------------------------------------------------------------- as edges

bool append_figure(const path_figure& figure, path_record& path) {
  // Only the first figure may start the path; later ones are added to it as further subpaths. The
  // chain stops at the first call that fails.
  const ps_point start = figure.all[0].from;
  auto append = [&path](const figure_segment& s) {
    return s.curve ? path_append_curve({s.controls[0], s.controls[1], s.to}, path)
                   : path_lineto_device(s.to, path);
  };
  return (path.first_subpath ? path_moveto_more(start, seg_moveto, path)
                             : path_start(start, seg_moveto, path)) &&
         std::ranges::all_of(figure.segments(), append) && path_close_subpath(seg_closepath, path);
}

// Both the same way round.
bool append_alike(const path_figure& one, const path_figure& other, path_record& path) {
  // The caller fills the two with the nonzero rule. Run in opposite directions, their windings
  // would cancel to 0 where they overlap and leave a gap there. The turning is done on a copy, so
  // the run keeps its figure as it was.
  path_figure turned = other;
  if (path_figure_is_clockwise(one) != path_figure_is_clockwise(other)) path_figure_reverse(turned);
  return append_figure(one, path) && append_figure(turned, path);
}

bool append_box(const pixel_box& box, path_record& path) {
  const double x1 = box.x1, y1 = box.y1, x2 = box.x2, y2 = box.y2;
  const Corners4 corners = {{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}};
  return path_append_polygon(path, corners, 4);
}

// The edges are one block that carries its own size, so a flat copy will do. The fill keeps its
// edges and the outline gets separate ones to free, along with the rule they were built for.
bool copy_shape(const dl_fill& fill, vignette_area& outline) {
  void* copy = mm_alloc(mm_pool_dl, fill.edges->size);
  if (!copy) return false;
  outline = {static_cast<edge_list*>(std::memcpy(copy, fill.edges, fill.edges->size)), fill.rule};
  return true;
}

// A frame is the largest, unless the blend is drawn round it.
const vignette_candidate& largest_of(std::span<const vignette_candidate> members, bool framed) {
  // With a frame from 0 to 100 and a blend from 10 to 90 the union is still the frame, so it is
  // member 0. If the blend reaches to 110 the union grows, and member 1 is taken. Without a frame
  // the second member isn't looked at.
  const bool second = framed && unite(members[0].bounds, members[1].bounds) != members[0].bounds;
  return members[second];
}

// ---------------------------------------------------------------- as descriptions

dl_shape_description describe_hull(const ShapeRun& shapes, const shape_tolerances& tolerances) {
  Corners4 corners;
  path_figure hull;
  vignette_hull_path(shapes, corners);
  path_figure_of_corners(corners, hull);
  // Each step may be off by a little, and a long run by more.
  shape_tolerances wider = tolerances;
  wider.position = wider.position + ps_point{1, 1};
  return dl_fill_shape_describe(hull, nullptr, wider);
}

// Works on a copy, so the caller's ring keeps its axes and its hole.
dl_shape_description vignette_ring_outline(dl_shape_description ring) {
  const ps_point axis = ring.axes[0];
  // The hole may list its axes in the other order, so the one that lies along `axis` is looked up.
  const ps_point hole = ring.minor[more_parallel(ring.minor[0], ring.minor[1], axis)];
  // An axis of 100 round a hole of 60 gives (1 + 0.6) / 2 = 0.8, and thus 80, midway between the
  // two edges.
  const double share = (1 + length(hole) / length(axis)) / 2;
  for (auto& each : ring.axes) each = ps_point(each) * share;
  std::ranges::fill(ring.minor, ps_point{});
  return ring;
}

// The bounds, about the origin, of an ellipse with these half axes, slanted or not: (3, 4) and
// (-4, 3) span a circle of radius 5, and the root of the squares gives 5 both ways.
ps_box box_of(const dl_shape_description::Vector (&axes)[2]) {
  const double x = std::hypot(axes[0].x, axes[1].x), y = std::hypot(axes[0].y, axes[1].y);
  return {-x, -y, x, y};
}

// One step on from the neighbour's.
bool step_axes(dl_shape_description::Vector (&axes)[2],
               const dl_shape_description::Vector (&neighbour)[2]) {
  ps_matrix step;
  // Both boxes are centred on the origin, so the matrix has only their sizes to relate. If no
  // matrix fits, the axes stay as they are.
  if (!dl_bbox_fit_matrix(box_of(axes), box_of(neighbour), step)) return false;
  for (auto& axis : axes) axis = transform_vector(axis, step);
  return true;
}

void extend_strips(ps_point step, PaperEnd end, dl_shape_description& hull) {
  auto& axis = hull.axes[more_parallel(hull.axes[0], hull.axes[1], step)];
  // The axes are half sides, so half a step on the axis makes the hull one whole step longer. An
  // axis that points against the step has to grow the other way, hence the sign.
  axis = axis + step * (dot(axis, step) > 0 ? 0.5 : -0.5);
  // Moving the centre by half a step keeps the opposite end in place. A hull from 0 to 100 with a
  // step of 10 has the axis 55 now: centre 55 gives 0 to 110 at the end, centre 45 gives -10 to
  // 100 at the start.
  hull.centre = hull.centre + step * (end == PaperEnd::start ? -0.5 : 0.5);
}

// A smaller ellipse on top of the last one would add nothing to the outline.
bool vignette_extend_end(const ShapeRun& shapes, std::span<const vignette_candidate> members,
                         PaperEnd end, vignette_outlines& outlines) {
  const bool moves = shapes.step_kind() == VignetteStep::move;
  const ShapeKind kind = outlines.outline_first.kind;
  const bool round = kind == ShapeKind::ellipse || kind == ShapeKind::ring;
  // Success without an extension: it stays blank and so doesn't apply.
  if (!moves && !(end == PaperEnd::start ? round : kind == ShapeKind::ring)) return true;
  dl_shape_description& extended = outlines.extension = outlines.outline_first;
  if (moves) return extend_strips(shapes.centre_step(), end, extended), true;
  // At the start the second member is the neighbour, so there must be two. At the end the hole
  // takes the step, and its neighbour is the outer edge of the last ring.
  return end == PaperEnd::start ? step_axes(extended.axes, members[1].description.axes)
                                : step_axes(extended.minor, members.back().description.axes);
}

}  // namespace

bool vignette_make_outlines(const ShapeRun& shapes, std::span<const vignette_candidate> members,
                            PaperEnd paper, const shape_tolerances& tolerances,
                            vignette_outlines& outlines) {
  outlines = {};
  dl_shape_description& all = outlines.outline_first = members[0].description;
  // Behind a frame the second member is the largest of the blend itself. This case returns early,
  // without an extension.
  if (shapes.framed()) return outlines.outline_second = members[1].description, true;
  if (shapes.step_kind() == VignetteStep::move) {
    all = describe_hull(shapes, tolerances);
    outlines.centre_step = shapes.centre_step();
  } else if (all.kind == ShapeKind::ring) {
    // Has to come before the next line, which replaces the first ring's hole with that of the
    // last.
    outlines.outline_ring = vignette_ring_outline(all);
    std::ranges::copy(members.back().description.minor, all.minor);
    // A disc has filled the middle, so no hole is left in the whole.
    if (shapes.complete()) all.kind = ShapeKind::ellipse;
  }
  auto is_known = [](const vignette_candidate& member) { return member.description.known(); };
  // One member without a description makes the outlines useless for comparing. `all` refers into
  // them, so it is cleared as well and the extension is skipped.
  if (!std::ranges::all_of(members, is_known)) outlines = {};
  return paper == PaperEnd::none || !all.known() ||
         vignette_extend_end(shapes, members, paper, outlines);
}

bool vignette_outline_shape(const ShapeRun& shapes, std::span<const vignette_candidate> members,
                            vignette_area& outline) {
  const dl_object &largest = *largest_of(members, shapes.framed()).object,
                  &last = *members.back().object;
  auto box = [](const dl_object& rect) { return static_cast<const dl_rect&>(rect).box; };
  OwnedPath path;
  bool built;
  // With even-odd the inner figure of the rings cuts a hole whichever way round it runs.
  FillFlags rule = kFillEvenOdd;
  if (shapes.rest()) {
    // It need not lie all round the rings.
    built = append_alike(shapes.rest()->outer, shapes.rest()->inner, path);
    rule = kFillNonzero;
  } else if (shapes.step_kind() == VignetteStep::ring) {
    built = append_figure(shapes.outermost().outer, path) &&
            (!shapes.hollow() || append_figure(shapes.innermost().inner, path));
  } else if (shapes.step_kind() == VignetteStep::concentric) {
    // The largest covers the others, so its own edges and fill rule serve as they are.
    if (largest.kind == DlKind::fill)
      return copy_shape(static_cast<const dl_fill&>(largest), outline);
    built = append_box(box(largest), path);
  } else if (largest.kind == DlKind::rect && last.kind == DlKind::rect &&
             (box(largest).x1 == box(last).x1 || box(largest).y1 == box(last).y1)) {
    // Boxes that share an edge coordinate lie in one row or column, so their union is the outline.
    // Staggered ones would get corners that nothing paints; they go through the hull below.
    built = append_box(unite(box(largest), box(last)), path);
  } else {
    Corners4 hull;
    vignette_hull_path(shapes, hull);
    built = path_append_polygon(path, hull, 4);
  }
  // The edges are null until the conversion succeeds, so a failure before it leaves nothing to
  // free.
  outline = {nullptr, rule};
  return built && path_to_edge_list(path.first_subpath, largest.state->clip->box, outline.edges);
}

dl_shape_description vignette_describe_member(const vignette_shape& shape,
                                              const shape_tolerances& tolerances) {
  // The blank answer makes vignette_make_outlines drop the outlines of the whole run, unless it
  // has a frame.
  if (shape.ring && !shape.has_hole()) return {};
  if (!shape.stroked)
    return dl_fill_shape_describe(shape.outer, shape.ring ? &shape.inner : nullptr, tolerances);
  dl_shape_description described;
  if (path_is_line(shape.outer)) {
    Corners4 corners;
    strip_corners(shape, corners);
    described.kind = ShapeKind::line;
    described.centre = box_centre(shape.outer.box);
    // Half of each side: a strip of 100 by 10 gets axes of length 50 and 5.
    for (int i = 0; i < 2; ++i) described.axes[i] = (corners[i + 1] - corners[i]) * 0.5;
    return described;
  }
  const ps_matrix& m = shape.pen.matrix;
  constexpr double kHairline = 1e-3;
  described = dl_fill_shape_describe(shape.outer, nullptr, tolerances);
  // Half the width, scaled by the root of the determinant: a width of 4 under a matrix that
  // doubles both ways gives 2 * 2 = 4. A width of 0 is raised to the hairline, so a stroke's pen
  // is never 0 here.
  described.pen =
      float(std::max(shape.pen.width / 2 * std::sqrt(std::abs(m.a * m.d - m.b * m.c)), kHairline));
  return described;
}

}  // namespace rip
