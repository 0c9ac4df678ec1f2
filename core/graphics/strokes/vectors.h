// Sums of points and vectors.
#pragma once

#include "core/geometry/points.h"

namespace rip {

inline ps_point plus(ps_point p, ps_point v) {
  return {p.x + v.x, p.y + v.y};
}
inline ps_point minus(ps_point p, ps_point v) {
  return {p.x - v.x, p.y - v.y};
}

}  // namespace rip
