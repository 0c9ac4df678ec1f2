// The shapes that strokes are made of: straight pieces, and round ones for joins and caps.
#pragma once

#include <initializer_list>

#include "core/graphics/strokes/stroke_pen.h"

namespace rip {

// Paints pieces in the prepared colour, or appends them to a path.
class PieceSink {
 public:
  explicit PieceSink(path_record* out) : out_(out) {}

  // What lies out of reach of the clip need not be painted; false when all of it counts.
  bool visible_box(ps_point offset, ps_box& box) const;
  // A closed polygon of up to five corners.
  [[nodiscard]] bool polygon(std::initializer_list<ps_point> corners, bool skip_repeats);
  // Closed subpaths with curves; they are taken over.
  [[nodiscard]] bool shape(path_record& shape);

 private:
  path_record* out_;
};

// A quarter of an ellipse around `centre`, from the end of one radius to the end of the other.
[[nodiscard]] bool append_quarter(path_record& path, ps_point centre, ps_point from, ps_point to);
// A disc of the pen at the point.
[[nodiscard]] bool make_disc(const StrokePen& pen, ps_point centre, path_record& path);
// The half on the side of `tangent` of the disc across `offset`.
[[nodiscard]] bool make_half_disc(ps_point centre, ps_point offset, ps_point tangent,
                                  path_record& path);

}  // namespace rip
