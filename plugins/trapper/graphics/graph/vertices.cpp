// Snapping points to vertices.
#include "plugins/trapper/graphics/graph/vertices.h"

#include <bit>

namespace rip::plugin::trapper {
namespace {

// In tolerances: most points then need one cell, and no cell can hold very many vertices.
constexpr double kCellSize = 32;

}  // namespace

VertexSet::VertexSet(double tolerance)
    : tolerance_(tolerance),
      limit_(tolerance * 1e13),
      cells_per_unit_(1 / (kCellSize * tolerance)) {}

int64_t VertexSet::cell(double v) const {
  // Moved to where truncation rounds down, and so that round numbers are not on a border.
  return int64_t(v * cells_per_unit_ + (1e12 + 0.37));
}

uint32_t& VertexSet::bucket(int64_t column, int64_t row) {
  const uint64_t hash =
      (uint64_t(column) * 0x9E3779B97F4A7C15 + uint64_t(row)) * 0xD6E8FEB86659FD93;
  return buckets_[(hash >> 32) & (buckets_.size() - 1)];
}

void VertexSet::link(uint32_t vertex) {
  next_[vertex] = std::exchange(bucket(cell(points_[vertex].x), cell(points_[vertex].y)), vertex);
}

void VertexSet::reserve(size_t more) {
  const size_t wanted = points_.size() + more;
  if (wanted * 2 <= buckets_.size()) return;
  buckets_.assign(std::max<size_t>(64, std::bit_ceil(wanted * 2)), kNone);
  points_.reserve(buckets_.size() / 2);
  next_.reserve(buckets_.size() / 2);
  for (uint32_t vertex = 0; vertex < size(); vertex++) link(vertex);
}

uint32_t VertexSet::find_or_add(GPS_point p) {
  reserve(1);
  uint32_t nearest = kNone;
  double least = tolerance_ * tolerance_;
  const int64_t last_column = cell(p.x + tolerance_);
  const int64_t first_row = cell(p.y - tolerance_), last_row = cell(p.y + tolerance_);
  for (int64_t column = cell(p.x - tolerance_); column <= last_column; column++) {
    for (int64_t row = first_row; row <= last_row; row++) {
      for (uint32_t vertex = bucket(column, row); vertex != kNone; vertex = next_[vertex]) {
        const double distance = squared(points_[vertex] - p);
        if (distance > least) continue;
        least = distance;
        nearest = vertex;
      }
    }
  }
  if (nearest != kNone) return nearest;
  points_.push_back(p);
  next_.push_back(kNone);
  link(size() - 1);
  return size() - 1;
}

}  // namespace rip::plugin::trapper
