#include "core/separation/trapping/line_crossings.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

#include "core/geometry/vectors.h"
#include "core/separation/trapping/pixel_polygons.h"

namespace rip {

bool LineCrossings::add(const trap_object& line) {
  PixelPolygons polygons;
  for (const dl_member& piece : line.pieces) {
    if (piece.object->kind == DlKind::rect) {
      const pixel_box& box = piece.bounds;
      if (!polygons.push({box.x1, box.y1, true}) || !polygons.push({box.x2, box.y1, false}) ||
          !polygons.push({box.x2, box.y2, false}) || !polygons.push({box.x1, box.y2, false})) {
        return false;
      }
    } else if (piece.object->kind == DlKind::fill) {
      const edge_list& edges = *static_cast<const dl_fill*>(piece.object)->edges;
      if (!edge_list_for_trap_walk(edges, piece.object->state->clip->box, polygons)) return false;
    }
  }
  return for_polygons(std::span(polygons), [&](std::span<const polygon_point> points) {
    polygon_point from = points.back();
    for (const polygon_point& to : points) {
      add_edge({double(from.x), double(from.y)}, {double(to.x), double(to.y)});
      from = to;
    }
    return true;
  });
}

double LineCrossings::count() const {
  double sum = 0;
  for (const Course& cell : cells_) {
    sum += cell.length * cell.length - dot(cell.way, cell.way);
  }
  return sum / (std::numbers::pi * cell_width() * cell_height());
}

void LineCrossings::add_edge(ps_point from, ps_point to) {
  const ps_point way = to - from;
  const double size = length(way);
  // The cells of a narrow zone are thinner than pixels, and no line meets more of them than this.
  const double steps =
      std::min(std::ceil(size / std::min(cell_width(), cell_height())), 2.0 * kCells);
  const ps_point doubled = {way.x * way.x - way.y * way.y, 2 * way.x * way.y};
  for (double i = 0.5; i < steps; ++i) {
    Course& cell = cell_at(from + way * (i / steps));
    cell.length += size / steps;
    cell.way = cell.way + doubled * (1 / (size * steps));
  }
}

LineCrossings::Course& LineCrossings::cell_at(ps_point p) {
  const auto column = int32_t((p.x - area_.x1) / cell_width());
  const auto row = int32_t((p.y - area_.y1) / cell_height());
  return cells_[size_t(std::clamp(row, 0, kCells - 1) * kCells +
                       std::clamp(column, 0, kCells - 1))];
}

}  // namespace rip
