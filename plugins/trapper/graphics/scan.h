// Scan conversion. A pixel belongs to a figure when it lies inside or the outline touches it, so
// thin parts are never lost.
#pragma once

#include <span>

#include "plugins/trapper/graphics/path.h"
#include "plugins/trapper/graphics/shape.h"

namespace rip::plugin::trapper {

// Where spans go, and what they are cut to on the way.
class GPS_span_target {
 public:
  // Cut to the current device and clip.
  explicit GPS_span_target(GPS_shape& shape);
  GPS_span_target(GPS_shape& shape, const GPS_bounds& bounds) : shape_(shape), bounds_(bounds) {}

  // Nothing outside gets through.
  const GPS_bounds& bounds() const { return bounds_; }
  void add(GPS_span span);

 private:
  GPS_shape& shape_;
  GPS_bounds bounds_;
  const GPS_shape* clip_ = nullptr;  // unless the bounds say all
};

// The columns that an outline touches in one row.
struct RowCover {
  int32_t first = INT32_MAX;
  int32_t last = INT32_MIN;
};

// Widens the covers by the staircase of pixels that a line passes through. `rows` begins with
// `first_row`; the line may reach beyond them.
void dda_edge(GPS_point from, GPS_point to, std::span<RowCover> rows, int32_t first_row);
// The same as the program paints it: from pixel to pixel, a line touches only those that it comes
// nearest to, and both where it runs half-way between two.
void nearest_edge(GPS_point from, GPS_point to, std::span<RowCover> rows, int32_t first_row);

// Into an empty shape the spans come normalised.
void GPS_fill_path_shape(GPS_span_target& target, const PathRef& path, FillRule rule,
                         double flatness, decltype(dda_edge) cover_edge = dda_edge);

// Convex figures. A quadrilateral leaves out a last row that it only touches; a triangle does not.
void GPS_quad_render(GPS_span_target& target, const std::array<GPS_point, 4>& corners);
void render_triangle(GPS_span_target& target, const std::array<GPS_point, 3>& corners);

void GPS_parallelogram_shape(GPS_span_target& target, const GPS_matrix& matrix, const GPS_box& box);

}  // namespace rip::plugin::trapper
