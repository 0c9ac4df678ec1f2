// Collecting the points of a glyph and turning them into a path.
#include "core/fonts/glyph_outline.h"

#include <algorithm>

#include "core/interp/errors.h"

namespace rip {

// Keeps a glyph's outline as a flat list of points in glyph space, which to_path replays as path
// segments under a matrix and an offset. A curve takes three entries in a row; so does a conic,
// whose third is a weight and no place, so the list must be read by type. The adding methods
// return false when the list cannot grow.
bool GlyphOutline::append(SegmentType type, int32_t x, int32_t y) {
  return points.push({type, x, y});
}

bool GlyphOutline::moveto(int32_t x, int32_t y) {
  // Of several movetos in a row only the last is kept, and last_moveto then names the same index
  // again.
  if (points.size() > 0 && points.back().type == seg_moveto) points.pop();
  last_moveto = points.size();
  return append(seg_moveto, x, y);
}

bool GlyphOutline::lineto(int32_t x, int32_t y) {
  has_marks = true;
  return append(seg_lineto, x, y);
}

bool GlyphOutline::curveto(const int32_t (&x)[3], const int32_t (&y)[3]) {
  has_marks = true;
  for (int i = 0; i < 3; ++i) {
    if (!append(seg_curveto, x[i], y[i])) return false;
  }
  return true;
}

bool GlyphOutline::closepath() {
  return append(seg_closepath, 0, 0);
}

ps_box GlyphOutline::box() const {
  ps_box box = {};
  bool first = true;
  for (const glyph_point& point : points) {
    // A closepath is stored as 0, 0 and would pull the box to the origin. Control points do count,
    // so the box can be larger than the curve.
    if (point.type == seg_closepath || point.type == seg_conic_weight) continue;
    double x = point.x, y = point.y;
    // Starting from the first point keeps the origin out of a box that does not reach it. Without
    // points the box is all zeros.
    if (first) box = {x, y, x, y};
    first = false;
    box = {std::min(box.x1, x), std::min(box.y1, y), std::max(box.x2, x), std::max(box.y2, y)};
  }
  return box;
}

bool GlyphOutline::to_path(path_record& path, const ps_matrix& matrix, ps_point offset) const {
  if (points.size() == 1 && points[0].type != seg_closepath) {
    return raise_error(PsError::nocurrentpoint);
  }
  auto placed = [&](const glyph_point& point) {
    ps_point p = transform_vector({double(point.x), double(point.y)}, matrix);
    return ps_point{p.x + offset.x, p.y + offset.y};
  };
  for (size_t i = 0; i < points.size(); ++i) {
    const glyph_point& point = points[i];
    // A glyph that draws before its first moveto starts at its own origin, which lies at offset.
    if (point.type != seg_moveto && !path.last_segment &&
        !path_start(offset, seg_implicit_moveto, path)) {
      return false;
    }
    bool done = true;
    switch (point.type) {
      case seg_moveto:
        done = path.last_segment ? path_moveto_more(placed(point), seg_moveto, path)
                                 : path_start(placed(point), seg_moveto, path);
        break;
      case seg_lineto:
        done = path_lineto_device(placed(point), path);
        break;
      case seg_curveto:
        done =
            path_append_curve({placed(point), placed(points[i + 1]), placed(points[i + 2])}, path);
        // Together with the loop's own step this passes the three entries of the curve.
        i += 2;
        break;
      case seg_conic: {
        // 71 gives 0.71, and a negative weight counts as 0.
        double weight = std::max(points[i + 2].x * 0.01, 0.0);  // given in hundredths
        done = path_append_conic(placed(point), placed(points[i + 1]), weight, path);
        i += 2;
        break;
      }
      case seg_closepath:
        done = path_close_subpath(seg_closepath, path);
        break;
      default:
        break;
    }
    if (!done) return false;
  }
  return path_close_subpath(seg_implicit_close, path);
}

}  // namespace rip
