// Painting the pieces of strokes.
#include "core/graphics/strokes/stroke_shapes.h"

#include <algorithm>
#include <cmath>

#include "core/dl/device_operations.h"
#include "core/graphics/paths/arc.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_shape.h"

namespace rip {

namespace {

// Starts at the last corner and draws to each in turn, which closes the polygon: for A, B, C the
// lines are C-A, A-B, B-C. `polygon` comes here when a corner fails `within_reach`, before
// anything is turned into int32_t pixels.
bool fill_far_polygon(std::initializer_list<ps_point> corners) {
  EdgeBuilder builder(current_gstate->clip.box);
  builder.move_to(corners.end()[-1]);
  for (ps_point corner : corners) {
    if (!builder.line_to(corner)) return false;
  }
  edge_list* edges = nullptr;
  return builder.edge_list_close(edges) && device_ops.fill_edges(kFillNonzero, edges);
}

}  // namespace

bool PieceSink::visible_box(ps_point offset, ps_box& box) const {
  // A path being built takes the whole stroke, so nothing may be skipped and `box` stays unset.
  if (out_) return false;
  const pixel_box& clip = current_gstate->clip.box;
  // An offset of (3, -1) gives 4 * (3 + 1) + 4 = 20, so a clip from 0 to 100 becomes -20 to 120. A
  // zero offset still leaves 4 on each side.
  double reach = 4 * (std::fabs(offset.x) + std::fabs(offset.y)) + 4;
  box = {clip.x1 - reach, clip.y1 - reach, clip.x2 + reach, clip.y2 + reach};
  return true;
}

bool PieceSink::polygon(std::initializer_list<ps_point> corners, bool skip_repeats) {
  if (out_) return path_append_polygon(*out_, corners.begin(), static_cast<int>(corners.size()));
  if (!std::all_of(corners.begin(), corners.end(), within_reach)) return fill_far_polygon(corners);
  // Five corners and the repeat of the first fill the six places; a longer list would write past
  // the end.
  int32_t x[6], y[6];
  int count = 0;
  for (ps_point corner : corners) {
    x[count] = device_pixel(corner.x);
    y[count] = device_pixel(corner.y);
    ++count;
  }
  x[count] = x[0];
  y[count] = y[0];
  return device_ops.fill_polygon(x, y, count, skip_repeats);
}

bool PieceSink::shape(path_record& shape) {
  if (out_) {
    path_append(*out_, shape);
    return true;
  }
  edge_list* edges = nullptr;
  return path_to_edge_list(shape.first_subpath, edges) &&
         device_ops.fill_edges(kFillEvenOdd, edges);
}

// The path must already end at `centre + from`, as the curve starts at its current point. Each
// handle runs along the other radius: from (10, 0) to (0, 10) around the origin they are (10, 10k)
// and (10k, 10).
bool append_quarter(path_record& path, ps_point centre, ps_point from, ps_point to) {
  ps_point start{centre.x + from.x, centre.y + from.y};
  ps_point end{centre.x + to.x, centre.y + to.y};
  constexpr double k = kQuarterHandle;
  return path_append_curve(
      {{start.x + k * to.x, start.y + k * to.y}, {end.x + k * from.x, end.y + k * from.y}, end},
      path);
}

namespace {

ps_point minus(ps_point v) {
  return {-v.x, -v.y};
}

}  // namespace

// Maps two radii of the pen's circle through `pen.draw`, which may make an ellipse of it, and goes
// round by b, a, -b, -a and back to b.
bool make_disc(const StrokePen& pen, ps_point centre, path_record& path) {
  ps_point a = transform_vector({pen.half_width, 0}, pen.draw);
  ps_point b = transform_vector({0, pen.half_width}, pen.draw);
  return path_start({centre.x + b.x, centre.y + b.y}, seg_moveto, path) &&
         append_quarter(path, centre, b, a) && append_quarter(path, centre, a, minus(b)) &&
         append_quarter(path, centre, minus(b), minus(a)) &&
         append_quarter(path, centre, minus(a), b) && path_close_subpath(seg_closepath, path);
}

// Two quarters lead from `offset` over `tangent` to `-offset`; closing the subpath draws the
// diameter.
bool make_half_disc(ps_point centre, ps_point offset, ps_point tangent, path_record& path) {
  return path_start({centre.x + offset.x, centre.y + offset.y}, seg_moveto, path) &&
         append_quarter(path, centre, offset, tangent) &&
         append_quarter(path, centre, tangent, minus(offset)) &&
         path_close_subpath(seg_closepath, path);
}

}  // namespace rip
