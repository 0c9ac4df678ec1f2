// Subpaths as simple figures: whether one is a rectangle, an ellipse or a line, and how two of them
// are related. All is in device space, and segments that are too short to matter are left out.
#pragma once

#include <cmath>
#include <span>

#include "core/geometry/vectors.h"
#include "core/graphics/paths/path.h"

namespace rip {

// In pixels, for the same lengths on the page at every resolution.
struct shape_tolerances {
  ps_point position, size, centre;
};
shape_tolerances shape_tolerances_for(const ps_matrix& device_matrix);

inline ps_point box_size(const ps_box& box) {
  return {box.x2 - box.x1, box.y2 - box.y1};
}
inline ps_point box_centre(const ps_box& box) {
  return {(box.x1 + box.x2) / 2, (box.y1 + box.y2) / 2};
}
inline bool near(ps_point a, ps_point b, ps_point tolerance) {
  return std::abs(a.x - b.x) < tolerance.x && std::abs(a.y - b.y) < tolerance.y;
}

struct figure_segment {
  ps_point from, to;
  ps_point controls[2];  // of a line: its ends
  bool curve;

  ps_point chord() const { return to - from; }
};

struct path_figure {
  static constexpr int kMostSegments = 24;

  int count = 0;
  bool closed = false;  // by closepath
  ps_box box;           // with the control points
  figure_segment all[kMostSegments];

  std::span<const figure_segment> segments() const { return {all, size_t(count)}; }
};

// The subpath ends with a close. False when it has no significant segment, too many, or a conic.
bool path_figure_read(const subpath_record& subpath, const shape_tolerances& tolerances,
                      path_figure& figure);
void path_figure_of_corners(const ps_point (&corners)[4], path_figure& figure);
// Of a figure to be filled: the line on which its first point was left and the close came back.
void path_figure_drop_tail(path_figure& figure, const shape_tolerances& tolerances);
void path_figure_reverse(path_figure& figure);
// Which way round it runs, as the page is scanned.
bool path_figure_is_clockwise(const path_figure& figure);

enum class FigureKind : uint8_t { other, line, ellipse, parallelogram, upright_rectangle };

bool path_is_line(const path_figure& figure);
bool path_is_rectangle(const path_figure& figure, const shape_tolerances& tolerances);
bool path_is_ellipse(const path_figure& figure, const shape_tolerances& tolerances);
FigureKind path_figure_kind(const path_figure& figure, const shape_tolerances& tolerances);

enum class Corners : uint8_t { lines, elliptic, curves };
struct rounded_rectangle {
  Corners corners;
  ps_point sides[2];  // the straight parts of the first two
  ps_point radii[2];  // what a corner adds to each of them
};
bool path_is_rounded_rectangle(const path_figure& figure, const shape_tolerances& tolerances,
                               rounded_rectangle& rounded);

// The matrix that takes the figure's first two directions to the axes: a rectangle to the unit
// square. False when it has no extent.
bool path_frame(const path_figure& figure, ps_matrix& to_unit);

enum FigureMatch : uint8_t {
  kFigureIdentical = 1,
  kFigureMoved = 2,       // of the same size
  kFigureConcentric = 4,  // scaled about the same centre
  kFigureTurned = 8,      // or sheared; alone
};
// How `b` comes of `a`, as far as it is `wanted`; 0 when it is another shape. Curves are rounded
// more coarsely than corners, so `coarse_centre` allows for more.
uint8_t path_compare_transformed(const path_figure& a, const path_figure& b, uint8_t wanted,
                                 bool coarse_centre, const shape_tolerances& tolerances);

// A length of user space along a stroked line and across it. Both are 0 for a pen without area.
struct StrokeWidths {
  ps_point along, across;
};
StrokeWidths stroke_widths(const figure_segment& line, const ps_matrix& pen, double width);

// Whether the step runs along one of the first two sides and is no longer, so leaves no gap.
bool path_has_step_side(const path_figure& figure, ps_point step,
                        const shape_tolerances& tolerances);
// The same for the width of a stroked line.
bool stroke_has_step_width(const path_figure& line, ps_point step, const ps_matrix& pen,
                           double width, const shape_tolerances& tolerances);

// Whether one of them begins in the middle of a side of the other.
enum class SharedMidpoint { none, on_side_of_second, on_side_of_first };
SharedMidpoint paths_share_midpoint(const path_figure& first, const path_figure& second,
                                    const shape_tolerances& tolerances);

}  // namespace rip
