// The pixels that something covers, as runs along rows.
#pragma once

#include <span>

#include "plugins/trapper/base/pool.h"
#include "plugins/trapper/graphics/geometry.h"

namespace rip::plugin::trapper {

struct GPS_span {
  int32_t y;
  int32_t first, last;  // both belong to it

  bool operator==(const GPS_span&) const = default;
};

struct GPS_shape : Shared {
  Vec<GPS_span> spans;
  GPS_bounds bounds;
  int64_t area = 0;        // the sum over the spans
  bool normalised = true;  // sorted by row and column, and no pixel twice
};

using ShapeRef = Ref<GPS_shape>;

inline ShapeRef GPS_new_shape() {
  return make_ref<GPS_shape>();
}
void GPS_shape_clear(GPS_shape& shape);
void GPS_shape_add_span(GPS_shape& shape, GPS_span span);
// Adds the source's spans, moved.
void GPS_shape_append(const GPS_shape& source, GPS_shape& destination, int32_t dx = 0,
                      int32_t dy = 0);
// Spans that only touch stay two.
void GPS_shape_normalise(GPS_shape& shape);

// All that follow take normalised shapes.
bool GPS_shape_is_rect(const GPS_shape& shape);
// The spans of the rows from `first` to `last`.
std::span<const GPS_span> GPS_shape_rows(const GPS_shape& shape, int32_t first, int32_t last);
void GPS_shape_intersect(const GPS_shape& a, const GPS_shape& b, GPS_shape& result);
bool GPS_shapes_overlap(const GPS_shape& a, const GPS_shape& b);
bool GPS_shape_meets(const GPS_shape& shape, const GPS_bounds& bounds);

}  // namespace rip::plugin::trapper
