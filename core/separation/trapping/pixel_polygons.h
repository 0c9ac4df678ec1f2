// Shapes as closed polygons through the centres of their outermost pixels. Made into edges again,
// these paint the very same pixels.
#pragma once

#include <functional>
#include <span>

#include "core/geometry/edge_list.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "memory/growing_array.h"

namespace rip {

struct RenderContext;

struct polygon_point {
  int32_t x;
  int32_t y;
  bool starts;  // another polygon; the one before closes by itself
};
using PixelPolygons = GrowingArray<polygon_point, 64>;

// For the long loops of trapping; false when the job is to end.
inline bool trapping_goes_on() {
  return (!poll_due() || poll()) && check_interrupt();
}

// Calls `each` with the points of every polygon, until it answers false.
template <typename Point, typename Function>
bool for_polygons(std::span<Point> points, Function&& each) {
  for (size_t first = 0, end; first < points.size(); first = end) {
    for (end = first + 1; end < points.size() && !points[end].starts;) ++end;
    if (!each(points.subspan(first, end - first))) return false;
  }
  return true;
}

// Appends the polygons of an edge list as its path went. They are right within the box, which must
// lie within the one that the list was built for.
[[nodiscard]] bool edge_list_for_trap_walk(const edge_list& list, const pixel_box& box,
                                           PixelPolygons& polygons);

// Appends the polygons around what `paint` draws within the box, or with `inverted` around the
// rest. They go clockwise on the page, holes the other way. `paint` is called for one strip after
// the other, with a context that is ready to set pixels.
using PaintStrip = std::function<bool(RenderContext& context)>;
[[nodiscard]] bool trace_pixels(const pixel_box& box, bool inverted, const PaintStrip& paint,
                                PixelPolygons& polygons);

// Calls `each` with the row of every run of pixels, and its first and last column.
using PixelRunCall = std::function<void(int32_t y, int32_t x1, int32_t x2)>;
[[nodiscard]] bool for_pixel_runs(const pixel_box& box, const PaintStrip& paint,
                                  const PixelRunCall& each);

}  // namespace rip
