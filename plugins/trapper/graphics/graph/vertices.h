// The vertices of a graph: points that come within the tolerance of one become that one.
#pragma once

#include "plugins/trapper/base/pool.h"
#include "plugins/trapper/graphics/geometry.h"

namespace rip::plugin::trapper {

constexpr uint32_t kNone = UINT32_MAX;

class VertexSet {
 public:
  explicit VertexSet(double tolerance);

  double tolerance() const { return tolerance_; }
  uint32_t size() const { return uint32_t(points_.size()); }
  GPS_point operator[](uint32_t vertex) const { return points_[vertex]; }

  // Whether the point is a number, and small enough for the tolerance to be far above rounding.
  bool can_hold(GPS_point p) const { return std::abs(p.x) < limit_ && std::abs(p.y) < limit_; }
  void reserve(size_t more);
  // The nearest vertex within the tolerance, or a new one at the point.
  uint32_t find_or_add(GPS_point p);

 private:
  int64_t cell(double v) const;
  uint32_t& bucket(int64_t column, int64_t row);
  void link(uint32_t vertex);

  double tolerance_;
  double limit_;
  double cells_per_unit_;
  Vec<GPS_point> points_;
  // A grid without bounds: each bucket is a chain of the vertices in the cells that hash to it.
  Vec<uint32_t> buckets_;
  Vec<uint32_t> next_;
};

}  // namespace rip::plugin::trapper
