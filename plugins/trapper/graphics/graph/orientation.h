// The one question that the graph's topology rests on, answered without rounding.
#pragma once

#include "plugins/trapper/graphics/geometry.h"

namespace rip::plugin::trapper {

int exact_orientation(GPS_point a, GPS_point b, GPS_point c);

// 1 when `c` lies left of the line from `a` to `b` (y upwards), -1 right of it, 0 on it.
inline int orientation(GPS_point a, GPS_point b, GPS_point c) {
  const double plus = (b.x - a.x) * (c.y - a.y), minus = (b.y - a.y) * (c.x - a.x);
  const double doubt = 1e-15 * (std::abs(plus) + std::abs(minus));
  if (plus - minus > doubt) return 1;
  if (minus - plus > doubt) return -1;
  return doubt == 0 ? 0 : exact_orientation(a, b, c);
}

}  // namespace rip::plugin::trapper
