#include "core/separation/trapping/repeated_artwork.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "core/dl/dl_pattern.h"
#include "core/graphics/page_frame.h"
#include "core/separation/trapping/object_outlines.h"
#include "core/separation/trapping/trap_zones.h"

namespace rip {
namespace {

struct Mark {
  const dl_object* object;
  FillFlags rule;
  std::vector<polygon_point> polygons;  // in the cell
  double area = 0, around = 0;          // of these
  const dl_state* state = nullptr;      // on the page
};

// What a pattern's cell has, if it is flat shapes alone.
class Cell {
 public:
  Cell(TrapStore& store, const dl_pattern& pattern) : store_(store), pattern_(pattern) {}

  // False after an error; there may be no marks.
  bool find_marks() {
    constexpr size_t kMost = 64;
    bool is_flat = true;
    const bool done = pattern_.cell.for_members([&](const dl_object& object) {
      is_flat = (object.kind == DlKind::fill || object.kind == DlKind::rect) &&
                !object.state->pattern && marks_.size() < kMost;
      return is_flat && add(object);
    });
    if (!done && is_flat) return false;
    if (!is_flat) marks_.clear();
    if (!marks_.empty() && is_ground(marks_[0])) {
      ground_ = std::move(marks_[0]);
      marks_.erase(marks_.begin());
    }
    if (!are_wide() || (ground_ && !lie_within(ground_->polygons))) marks_.clear();
    return true;
  }

  std::vector<Mark>& marks() { return marks_; }
  // One that lies below all of them, and leaves no gap to the next tile's.
  std::optional<Mark>& ground() { return ground_; }

 private:
  bool add(const dl_object& object) {
    const dl_clip_element& clip = *object.state->clip;
    const dl_object* const shape[] = {&object};
    pixel_box box = pattern_.cell.bounds;
    Mark& mark = marks_.emplace_back(&object, kFillNonzero);
    edge_list* edges = nullptr;
    if (object.kind == DlKind::fill && !clip.shapes()) {
      const auto& fill = static_cast<const dl_fill&>(object);
      edges = fill.edges, mark.rule = fill.rule, box = clip.box;
    } else if (!edges_of_objects(shape, box, edges) || !store_.keep(edges)) {
      return false;
    }
    PixelPolygons polygons;
    if (!edges) return true;
    if (!edge_list_for_trap_walk(*edges, box, polygons)) return false;
    mark.polygons.assign(polygons.begin(), polygons.end());
    double twice_area = 0;
    for_polygons(std::span(polygons), [&](std::span<const polygon_point> points) {
      polygon_point from = points.back();
      for (const polygon_point& to : points) {
        twice_area += double(from.x) * to.y - double(to.x) * from.y;
        mark.around += std::hypot(to.x - from.x, to.y - from.y);
        from = to;
      }
      return true;
    });
    mark.area = std::abs(twice_area) / 2;
    return true;
  }

  bool is_ground(const Mark& mark) const {
    constexpr size_t kCorners = 4;
    // They go through the centres of its pixels.
    return mark.polygons.size() == kCorners &&
           mark.area + mark.around / 2 + 1 >= pattern_.lattice.area();
  }

  // The next tile's ground would cover the pixels along its edge.
  bool lie_within(std::span<const polygon_point> ground) const {
    double side = 0;  // of the first mark's first point
    return std::ranges::all_of(marks_, [&](const Mark& mark) {
      return std::ranges::all_of(mark.polygons, [&](const polygon_point& p) {
        polygon_point from = ground.back();
        return std::ranges::all_of(ground, [&](const polygon_point& to) {
          const double x = to.x - from.x, y = to.y - from.y;
          const double off = (x * (p.y - from.y) - y * (p.x - from.x)) / std::hypot(x, y);
          from = to;
          if (side == 0) side = off;
          return off * side > 0 && std::abs(off) > 1;
        });
      });
    });
  }

  // Many traps, as no hatching is.
  bool are_wide() const {
    constexpr double kTraps = 3;
    double area = 0, around = 0;
    for (const Mark& mark : marks_) area += mark.area, around += mark.around;
    const double trap =
        widest_trap() * std::max(page_frame.resolution_x, page_frame.resolution_y) / 72;
    return 2 * area > kTraps * trap * around;
  }

  TrapStore& store_;
  const dl_pattern& pattern_;
  std::vector<Mark> marks_;
  std::optional<Mark> ground_;
};

}  // namespace

bool add_repeated_artwork(TrapStore& store, const dl_member& painted,
                          GrowingArray<dl_member, 1>& all) {
  constexpr double kMostMarks = 100'000, kMostPoints = 5'000'000;
  const dl_object& object = *painted.object;
  const dl_pattern* pattern = object.state ? object.state->pattern : nullptr;
  if (!pattern || !pattern->repeats || pattern->depth > 1 || object.trap_role == TrapRole::inert) {
    return true;
  }
  Cell cell(store, *pattern);
  if (!cell.find_marks()) return false;
  const double tiles = pixels_in(painted.bounds) / pattern->lattice.area();
  size_t points = 0;
  for (const Mark& mark : cell.marks()) points += mark.polygons.size();
  if (points == 0 || double(cell.marks().size()) * tiles > kMostMarks ||
      double(points) * tiles > kMostPoints) {
    return true;
  }

  const dl_object* const shape[] = {&object};
  edge_list* outline = nullptr;
  if (!edges_of_objects(shape, painted.bounds, outline) || !store.keep(outline)) return false;
  if (!outline) return true;
  trap_clip clip = {painted.bounds, object.state->clip->shapes()};
  const auto add = [&](Mark& mark, edge_list* edges) {
    pixel_box box;
    if (!edges || !edge_list_bounds(*edges, painted.bounds, box)) return true;
    dl_fill fill = {pattern->paint_type == PaintType::colored ? *mark.object : object, edges,
                    mark.rule};
    fill.kind = DlKind::fill;
    if (!mark.state) mark.state = clip.state_like(store, mark.object->state);
    fill.state = mark.state;
    dl_fill* const copy = store.copy(fill);
    return fill.state && copy && all.push({copy, box});
  };
  if (cell.ground() && !add(*cell.ground(), outline)) return false;
  if (object.kind != DlKind::rect && !clip.add(store, *outline, kFillNonzero, false)) return false;
  PixelPolygons moved;
  TileWalk walk(pattern->lattice, pattern->cell.bounds, painted.bounds);
  while (walk.next_row()) {
    for (int32_t dx, dy; walk.next_tile(dx, dy);) {
      for (Mark& mark : cell.marks()) {
        moved.clear();
        for (const auto& [x, y, starts] : mark.polygons) {
          if (!moved.push({x + dx, y + dy, starts})) return false;
        }
        edge_list* edges = nullptr;
        if (!edges_around(moved, painted.bounds, edges) || !store.keep(edges) || !add(mark, edges))
          return false;
      }
    }
  }
  return true;
}

}  // namespace rip
