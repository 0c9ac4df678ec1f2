/*
 * Estimates how often edges cross by statistics instead of cutting each by the others. add() turns
 * a line's rectangles and fills into polygons and spreads the length and direction of their edges
 * over a grid of cells; include() marks the cells that are to count, and count() sums these. The
 * first two just add to cells_, so they may come in any order before count().
 */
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

void LineCrossings::include(const pixel_box& part) {
  pixel_box box;
  if (!intersect(part, area_, box)) return;
  for (int32_t row = row_of(box.y1); row <= row_of(box.y2); ++row) {
    for (int32_t column = column_of(box.x1); column <= column_of(box.x2); ++column)
      cells_[size_t(row * kCells + column)].is_included = true;
  }
}

double LineCrossings::count() const {
  double sum = 0;
  for (const Course& cell : cells_) {
    // With all edges of a cell parallel, `way` is as long as `length` and nothing is left. Level
    // and upright ones of equal length cancel in `way`, which leaves length² / (π · area).
    if (cell.is_included) sum += cell.length * cell.length - dot(cell.way, cell.way);
  }
  return sum / (std::numbers::pi * cell_width() * cell_height());
}

void LineCrossings::add_edge(ps_point from, ps_point to) {
  const ps_point way = to - from;
  const double size = length(way);
  // The cells of a narrow zone are thinner than pixels, and no line meets more of them than this.
  const double steps =
      std::min(std::ceil(size / std::min(cell_width(), cell_height())), 2.0 * kCells);
  // Squaring the edge as a complex number doubles its angle: (1, 0) and (-1, 0) both give (1, 0),
  // but (0, 1) gives (-1, 0). An edge without length has no steps, so nothing is divided by zero
  // below.
  const ps_point doubled = {way.x * way.x - way.y * way.y, 2 * way.x * way.y};
  for (double i = 0.5; i < steps; ++i) {
    const ps_point at = from + way * (i / steps);
    const int32_t column = column_of(at.x), row = row_of(at.y);
    if (std::min(column, row) < 0 || std::max(column, row) >= kCells) continue;
    Course& cell = cells_[size_t(row * kCells + column)];
    cell.length += size / steps;
    cell.way = cell.way + doubled * (1 / (size * steps));
  }
}

}  // namespace rip
