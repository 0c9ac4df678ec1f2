#include "core/separation/trapping/engravings.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <span>
#include <vector>

#include "core/graphics/page_frame.h"
#include "core/separation/trapping/object_outlines.h"

namespace rip {

bool find_lines(const dl_member& piece, PixelPolygons& polygons, TrapLines& lines) {
  constexpr double kLong = 20, kLonger = 120;  // times as its width; an M has up to 80
  constexpr double kTurns = 1.3;
  constexpr double kRound = 4.6;  // a circle has 3, a square 4
  lines = TrapLines();
  if (piece.object->kind != DlKind::fill || piece.object->state->pattern) return true;
  polygons.clear();
  const edge_list& edges = *static_cast<const dl_fill&>(*piece.object).edges;
  const pixel_box& box = piece.object->state->clip->box;
  if (!edge_list_for_trap_walk(edges, box, polygons)) return false;
  // The walk leads round what the list lacks.
  const auto is_detour = [&](const polygon_point& from, const polygon_point& to) {
    return std::max(from.y, to.y) <= box.y1 || std::min(from.y, to.y) >= box.y2 ||
           std::min(from.x, to.x) >= box.x2;
  };
  double twice_area = 0, all_areas = 0, within = 0, around = 1;
  int32_t count = 0, cut = 0, straight = 0;
  for_polygons(std::span(polygons), [&](std::span<const polygon_point> points) {
    polygon_point from = points.back();
    bool has_detour = false;
    const double before = around, area_before = twice_area;
    pixel_box own = kNoPixels;
    for (const polygon_point& to : points) {
      twice_area += double(from.x) * to.y - double(to.x) * from.y;
      const double x = std::clamp(to.x, box.x1, box.x2), y = std::clamp(to.y, box.y1, box.y2);
      within += std::clamp(from.x, box.x1, box.x2) * y - x * std::clamp(from.y, box.y1, box.y2);
      const bool leaves = is_detour(from, to);
      has_detour = has_detour || leaves;
      if (!leaves) around += std::hypot(to.x - from.x, to.y - from.y);
      own = unite(own, {to.x, to.y, to.x, to.y});
      from = to;
    }
    all_areas += std::abs(twice_area - area_before);
    straight += (around - before) / 2 < kTurns * std::hypot(own.x2 - own.x1, own.y2 - own.y1);
    count += around > before;
    cut += around > before && has_detour;
    return true;
  });
  const double width = std::abs(twice_area) / around + 1;  // these run through the pixels' centres
  const double length = around / 2 / std::max(count, 1);
  if (length > kLong * width) {
    // Of those that are cut one doesn't see how long they are.
    const bool are_strokes = straight == count;
    lines = {float(width), are_strokes || length > kLonger * width ? count : cut, are_strokes};
  } else if (length < kRound * width && std::abs(twice_area) == all_areas) {
    lines = {.width = float(width), .dots = count};
  }
  lines.thickness = float(std::abs(within) / around) + 1;  // the detour has an area, too
  return true;
}

namespace {

bool find_lines(trap_object& object, PixelPolygons& polygons) {
  TrapLines& lines = object.lines_of_shape.emplace();
  return object.pieces.size() > 1 || object.first().trap_role != TrapRole::shape ||
         find_lines(object.pieces[0], polygons, lines);
}

// Whether it has gaps beside it: some programs draw an area slice by slice.
bool is_line_of_its_own(std::span<const trap_object* const> group, bool& is_line) {
  const trap_object& object = *group[0];
  constexpr int32_t kPlaces = 7;
  const auto wide = int32_t(4 * object.lines_of_shape->width) + 1;
  const pixel_box& box = object.box;
  const bool upright = box.y2 - box.y1 > box.x2 - box.x1;
  int32_t solid = 0;
  for (int32_t i = 1; i <= kPlaces; ++i) {
    const auto place = [&](int32_t first, int32_t last) {
      return first + int32_t(int64_t(last - first) * i / (kPlaces + 1));
    };
    const int32_t x = place(box.x1, box.x2), y = place(box.y1, box.y2);
    pixel_box across = upright ? pixel_box{box.x1, y, box.x2, y} : pixel_box{x, box.y1, x, box.y2};
    int32_t own = INT32_MAX;  // its first pixel there
    if (!for_runs_of_object(object.first(), across, [&](int32_t row, int32_t left, int32_t) {
          own = std::min(own, upright ? left : row);
        })) {
      return false;
    }
    if (own == INT32_MAX) continue;
    (upright ? across.x1 : across.y1) = own - wide;
    (upright ? across.x2 : across.y2) = own + wide;
    std::vector<bool> inked(size_t(2 * wide + 1));
    bool done = true;
    for (const trap_object* other : group) {
      pixel_box part;
      done =
          done &&
          (!intersect(other->box, across, part) ||
           for_runs_of_object(other->first(), part, [&](int32_t row, int32_t left, int32_t right) {
             const int32_t first = upright ? left : row, last = upright ? right : row;
             for (int32_t at = first; at <= last; ++at) inked[size_t(at - own + wide)] = true;
           }));
    }
    if (!done) return false;
    const auto middle = inked.begin() + wide;
    const auto gap_behind = std::find(middle, inked.end(), false);
    const auto gap_before = std::find(std::make_reverse_iterator(middle), inked.rend(), false);
    solid += (gap_behind - middle) + (gap_before - std::make_reverse_iterator(middle)) >= wide;
  }
  is_line = 2 * solid < kPlaces;
  return true;
}

// Dots among many of like size are a tone, whose traps would close it.
bool find_tone(zone_run& run, trap_object& object, PixelPolygons& polygons) {
  constexpr int32_t kMany = 16;
  constexpr float kNear = 16, kLarger = 1.5;
  const float width = object.lines_of_shape->width;
  const trap_param_record& record = run.settings.record;
  const double trap = record.trap_width * page_frame.resolution_x / 72;
  if (record.trap_width_ratio_limit * width >= trap) return true;
  int32_t dots = object.lines_of_shape->dots;
  const auto reach = int32_t(kNear * width);
  const pixel_box& box = object.box;
  bool found = true;
  int patience = 64;  // those of a chart may have any colour
  run.objects.tree().any(
      {box.x1 - reach, box.y1 - reach, box.x2 + reach, box.y2 + reach}, [&](uint32_t number) {
        trap_object& other = *run.objects.object(number);
        if (--patience < 0 || other.colour != object.colour || &other == &object)
          return patience < 0;
        if (!other.lines_of_shape) found = find_lines(other, polygons);
        const auto [smaller, larger] = std::minmax(width, other.lines_of_shape->width);
        if (found && larger < kLarger * smaller) dots += other.lines_of_shape->dots;
        return !found || dots >= kMany;
      });
  if (dots >= kMany) object.line_width = width;
  return found;
}

}  // namespace

bool find_line(trap_object& object, bool& is_line) {
  PixelPolygons polygons;
  is_line = object.first().trap_role == TrapRole::stroke;
  if (is_line) return true;
  if (!object.lines_of_shape && !find_lines(object, polygons)) return false;
  is_line = object.lines_of_shape->longer > 0;
  return true;
}

bool find_engraving(zone_run& run, trap_object& object) {
  constexpr int32_t kMany = 4;
  constexpr size_t kMostNear = 16;
  constexpr float kNear = 12;  // times its width
  PixelPolygons polygons;
  if (!object.lines_of_shape && !find_lines(object, polygons)) return false;
  if (object.lines_of_shape->width == 0) return true;
  if (object.lines_of_shape->dots > 0) return find_tone(run, object, polygons);
  std::vector<const trap_object*> group = {&object};
  int32_t lines = object.lines_of_shape->longer;
  for (size_t i = 0; i < group.size() && lines < kMany; ++i) {
    const auto reach = int32_t(kNear * group[i]->lines_of_shape->width);
    const pixel_box& box = group[i]->box;
    const pixel_box near = {box.x1 - reach, box.y1 - reach, box.x2 + reach, box.y2 + reach};
    bool found = true;
    const auto are_enough = [&](uint32_t number) {
      trap_object& other = *run.objects.object(number);
      pixel_box both;
      if (other.colour != object.colour || std::ranges::count(group, &other) ||
          !intersect(other.box, near, both) || 2 * pixels_in(both) < pixels_in(other.box)) {
        return false;
      }
      if (!other.lines_of_shape) found = found && find_lines(other, polygons);
      if (found && other.lines_of_shape->width > 0 && other.lines_of_shape->dots == 0) {
        lines += other.lines_of_shape->longer;
        group.push_back(&other);
      }
      return !found || lines >= kMany || group.size() > kMostNear;
    };
    run.objects.tree().any(near, are_enough);
    if (!found) return false;
    if (group.size() > kMostNear) break;
  }
  bool is_line = false;
  if (lines >= kMany && !is_line_of_its_own(group, is_line)) return false;
  if (is_line) object.line_width = object.lines_of_shape->width;
  return true;
}

}  // namespace rip
