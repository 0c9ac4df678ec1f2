// How often lines cross, as in hatching. A crowd of them takes minutes if each is cut by all
// others.
#pragma once

#include <array>
#include <cmath>

#include "core/geometry/points.h"
#include "core/separation/trapping/trap_objects.h"

namespace rip {

class LineCrossings {
 public:
  explicit LineCrossings(const pixel_box& area) : area_(area) {}

  [[nodiscard]] bool add(const trap_object& line);
  // Only in these parts they count.
  void include(const pixel_box& part);
  // Of their edges, if they are spread evenly in each cell of the area. Two lines have four.
  double count() const;

 private:
  static constexpr int32_t kCells = 32;  // in a row, and in a column

  struct Course {
    double length = 0;
    ps_point way = {0, 0};  // at twice the angle, so that both ways along a line are one
    bool is_included = false;
  };

  void add_edge(ps_point from, ps_point to);
  double cell_width() const { return (area_.x2 - area_.x1 + 1.0) / kCells; }
  double cell_height() const { return (area_.y2 - area_.y1 + 1.0) / kCells; }
  int32_t column_of(double x) const { return int32_t(std::floor((x - area_.x1) / cell_width())); }
  int32_t row_of(double y) const { return int32_t(std::floor((y - area_.y1) / cell_height())); }

  const pixel_box area_;
  std::array<Course, kCells * kCells> cells_;
};

}  // namespace rip
