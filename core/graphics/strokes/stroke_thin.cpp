// Strokes without a width: every pixel that the line touches.
#include <algorithm>

#include "core/dl/device_operations.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/strokes/dash.h"
#include "core/graphics/strokes/stroke_shapes.h"
#include "core/interp/errors.h"
#include "memory/mm.h"

namespace rip {

namespace {

struct pixel {
  int32_t x;
  int32_t y;
  bool operator==(const pixel&) const = default;
};

pixel pixel_of(ps_point p) {
  return {device_pixel(p.x), device_pixel(p.y)};
}

// Gives the length of the longest subpath, so that one array serves them all in turn. Implicit
// closes are counted too, which can only make it larger than needed.
size_t count_points(const subpath_record* path) {
  size_t most = 0;
  for (; path; path = path->next) {
    size_t count = 0;
    for (const path_segment* s = path->first; s; s = s->next) ++count;
    most = std::max(most, count);
  }
  return most;
}

// Each subpath runs there and back again: as an area without an inside, which the nonzero rule
// paints as its edges.
bool paint_solid(const subpath_record* path) {
  PoolArray<ps_point> points = pool_array<ps_point>(mm_pool_temp, count_points(path));
  if (!points) return raise_error(PsError::VMerror);
  EdgeBuilder edges(current_gstate->clip.box);
  for (; path; path = path->next) {
    // A subpath of a single segment has no line to paint.
    if (!path->first->next) continue;
    size_t count = 0;
    for (const path_segment* s = path->first; s && s->type != seg_implicit_close; s = s->next) {
      ps_point p = s->point();
      // A point in the same pixel as the last one kept adds nothing. The first point is kept
      // without a comparison, and so is one out of reach, whose pixel is then not asked for.
      bool moves = count == 0 || !within_reach(p) || !(pixel_of(p) == pixel_of(points[count - 1]));
      if (moves) points[count++] = p;
    }
    edges.move_to(points[0]);
    // When all points fell into one pixel, a line from the point to itself still gives the builder
    // something to paint there.
    if (count == 1 && !edges.line_to(points[0])) return false;
    for (size_t i = 1; i < count; ++i) {
      if (!edges.line_to(points[i])) return false;
    }
    // Goes back from the last point but one: with points 0, 1, 2 the way out ends at 2, and this
    // adds 1 and 0. With one point it does nothing.
    for (size_t i = count - 1; i-- > 0;) {
      if (!edges.line_to(points[i])) return false;
    }
  }
  edge_list* list = nullptr;
  return edges.edge_list_close(list) && device_ops.fill_edges(kFillNonzero | kFillThinLine, list);
}

class ThinStroker {
 public:
  ThinStroker(const StrokePen& pen, DashCursor* dash, path_record* out)
      : pen_(pen), dash_(dash), sink_(out) {}

  bool subpath(const subpath_record& subpath) {
    // The dash pattern begins anew with each subpath.
    if (dash_) dash_->start();
    ps_point at = subpath.first->point();
    for (const path_segment* s = subpath.first->next; s && s->type != seg_implicit_close;
         s = s->next) {
      ps_point to = s->point();
      // `at` stays where it is when a step is skipped, so short steps add up until they leave the
      // pixel and are then drawn as one line.
      if (pixel_of(pen_.place(to)) == pixel_of(pen_.place(at))) continue;
      if (dash_ ? !dashes(at, to) : !piece(at, to)) return false;
      at = to;
    }
    return true;
  }

 private:
  // A polygon of two corners is the line there and back.
  bool piece(ps_point from, ps_point to) {
    return sink_.polygon({pen_.place(from), pen_.place(to)}, false);
  }

  // Walks the line dash by dash and draws the pieces for which the cursor is on. When painting,
  // the box lets the walk take account of what is visible; when a path is built there is none.
  bool dashes(ps_point from, ps_point to) {
    ps_box visible;
    bool clipped = sink_.visible_box({}, visible);
    DashedLine line(*dash_, pen_.inverse, from, to, clipped ? &visible : nullptr);
    while (line.next()) {
      if (dash_->on() && !piece(line.from(), line.to())) return false;
    }
    // The loop also ends when the walk fails, so its end alone doesn't mean success.
    return line.ok();
  }

  const StrokePen& pen_;
  DashCursor* dash_;
  PieceSink sink_;
};

}  // namespace

// Undashed lines for the page are filled together in one go. Dashes, or a path to append to, need
// the separate pieces of `ThinStroker`.
bool stroke_thin_lines(const StrokePen& pen, const subpath_record* path, DashCursor* dash,
                       path_record* out) {
  if (!dash && !out) return paint_solid(path);
  ThinStroker stroker(pen, dash, out);
  for (; path; path = path->next) {
    if (!stroker.subpath(*path)) return false;
  }
  return true;
}

}  // namespace rip
