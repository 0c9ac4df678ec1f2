/*
 * Tells thin lines, engravings and tones of dots from other filled shapes by measuring area,
 * outline and neighbourhood. find_engravings() works on the bare pieces: it gathers runs of like
 * shapes into groups that lie close together, judges each group as a whole and reorders the pieces
 * by the result. find_line() and find_engraving() work on trap objects and share the measurements
 * in `lines_of_shape`, which are made when first needed and then kept. find_engraving() goes on to
 * look at the neighbours in the tree of the run, and leaves its verdict in `line_width`. A false
 * result means that something failed; the verdicts come back by reference or in the object.
 */
#include "core/separation/trapping/engravings.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <span>
#include <tuple>
#include <utility>
#include <vector>

#include "core/geometry/vectors.h"
#include "core/graphics/page_frame.h"
#include "core/separation/trapping/box_tree.h"
#include "core/separation/trapping/object_outlines.h"
#include "core/separation/trapping/stroke_count.h"
#include "core/separation/trapping/trap_zones.h"

namespace rip {

namespace {

// As wide all along, but for round ends.
bool is_rule(std::span<const polygon_point> points) {
  // The longest edge gives the direction, and all points are measured along and across it. A bar
  // of 160 by 5 has a mean width of 5 and spreads 5 across, within min(7.5, 10), so it is a rule.
  // A triangle as long and high has a mean of 2.5 and a limit of 4.25, so it is none.
  constexpr double kSame = 1.3, kLong = 16;
  ps_point way = {0, 0};
  double twice_area = 0;
  polygon_point from = points.back();
  for (const polygon_point& to : points) {
    const ps_point line = {double(to.x) - from.x, double(to.y) - from.y};
    if (length(line) > length(way)) way = line;
    twice_area += double(from.x) * to.y - double(to.x) * from.y;
    from = to;
  }
  double left = 0, right = 0, first = 0, last = 0;
  for (const polygon_point& point : points) {
    const ps_point off = {double(point.x) - points[0].x, double(point.y) - points[0].y};
    const double across = cross(way, off) / length(way), along = dot(way, off) / length(way);
    left = std::min(left, across), right = std::max(right, across);
    first = std::min(first, along), last = std::max(last, along);
  }
  // Area over length: equal to the spread across for an even bar, and less for one that tapers or
  // bends.
  const double mean = std::abs(twice_area) / 2 / (last - first);
  return right - left <= std::min(kSame * mean + 1, (last - first) / kLong);
}

}  // namespace

// Fills `lines` with the mean width and how many long lines or dots there are. A width of 0 means
// neither, while `thickness` may be set all the same. False only if the polygons could not be
// made.
bool find_lines(const dl_member& piece, PixelPolygons& polygons, TrapLines& lines) {
  constexpr double kLong = 20, kLonger = 120;      // times as its width; an M has up to 80
  constexpr double kLongRule = 10, kSquare = 1.5;  // a table's lines are as short
  constexpr double kTurns = 1.3;
  constexpr double kRound = 4.6;  // a circle has 3, a square 4
  lines = TrapLines();
  if (piece.object->kind == DlKind::rect) {
    const pixel_box& box = piece.bounds;
    const int32_t across = box.x2 - box.x1 + 1, down = box.y2 - box.y1 + 1;
    const auto width = float(std::max(std::min(across, down) - 1, 1));  // it touches one more
    const int32_t size = std::max(across, down);
    if (float(size) > kLongRule * width) lines = {width, 1, true, true};
    // Half the side, because the formula for fills below gives about that: twice the area over the
    // outline of a square is 2ss / 4s = s / 2. So dots of both kinds can be compared by width.
    if (float(size) < kSquare * width) lines = {.width = width / 2, .dots = 1};
    lines.thickness = width;
    return true;
  }
  // Nothing to measure, which is no error: the lines stay empty.
  if (piece.object->kind != DlKind::fill || piece.object->state->pattern) return true;
  polygons.clear();
  const edge_list& edges = *static_cast<const dl_fill&>(*piece.object).edges;
  const pixel_box& box = piece.object->state->clip->box;
  if (!edge_list_for_trap_walk(edges, box, polygons)) return false;
  // The walk leads round what the list lacks.
  const auto is_detour = [&](const polygon_point& from, const polygon_point& to) {
    // The left side is not asked for, as an edge list keeps what lies there.
    return std::max(from.y, to.y) <= box.y1 || std::min(from.y, to.y) >= box.y2 ||
           std::min(from.x, to.x) >= box.x2;
  };
  // `around` starts at 1 so that the divisions below hold even if no edge is left in the box.
  // `twice_area` keeps its sign over all polygons, so holes that run the other way are taken off,
  // while `all_areas` adds up the size of each.
  double twice_area = 0, all_areas = 0, within = 0, around = 1;
  int32_t count = 0, cut = 0, straight = 0, rules = 0;
  for_polygons(std::span(polygons), [&](std::span<const polygon_point> points) {
    polygon_point from = points.back();
    bool has_detour = false;
    const double before = around, area_before = twice_area;
    pixel_box own = kNoPixels;
    for (const polygon_point& to : points) {
      twice_area += double(from.x) * to.y - double(to.x) * from.y;
      const double x = std::clamp(to.x, box.x1, box.x2), y = std::clamp(to.y, box.y1, box.y2);
      // The same sum with the points moved into the box, so that it measures only what lies
      // inside.
      within += std::clamp(from.x, box.x1, box.x2) * y - x * std::clamp(from.y, box.y1, box.y2);
      const bool leaves = is_detour(from, to);
      has_detour = has_detour || leaves;
      if (!leaves) around += std::hypot(to.x - from.x, to.y - from.y);
      own = unite(own, {to.x, to.y, to.x, to.y});
      from = to;
    }
    all_areas += std::abs(twice_area - area_before);
    // Half the outline is about the length of a thin shape. A straight bar is hardly longer than
    // the diagonal of its box, but a thin half circle 100 across has 157 against 1.3 * 112 = 145,
    // and is not straight.
    straight += (around - before) / 2 < kTurns * std::hypot(own.x2 - own.x1, own.y2 - own.y1);
    rules += is_rule(points);
    count += around > before;
    cut += around > before && has_detour;
    return true;
  });
  // For a long strip, twice the area over the outline is its width. One of 200 by 4 has 1600 / 409
  // + 1 = 4.9, and its length of 204 is more than 20 times that, so it counts as a line.
  const double width = std::abs(twice_area) / around + 1;  // these run through the pixels' centres
  const double length = around / 2 / std::max(count, 1);
  if (length > kLong * width) {
    // Of those that are cut one doesn't see how long they are.
    const bool are_strokes = straight == count;
    // Between 20 and 120 widths a bent shape could be a letter, so only the cut ones count then.
    // `longer` may thus be 0 although a width is set.
    lines = {float(width), are_strokes || length > kLonger * width ? count : cut, are_strokes,
             rules == count};
  } else if (length < kRound * width && std::abs(twice_area) == all_areas) {
    lines = {.width = float(width), .dots = count};
  }
  lines.thickness = float(std::abs(within) / around) + 1;  // the detour has an area, too
  return true;
}

namespace {

bool find_lines(trap_object& object, PixelPolygons& polygons) {
  // Given a value before anything can fail or be skipped: callers read it right after, and objects
  // that are not measured are not tried again.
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
    // The object may have no pixel at this place, as when it bends away; this counts as not solid.
    if (own == INT32_MAX) continue;
    (upright ? across.x1 : across.y1) = own - wide;
    (upright ? across.x2 : across.y2) = own + wide;
    // Entry `wide` stands for the object's first pixel. With a width of 3, `wide` is 13 and there
    // are 27 entries, just as many as `across` is wide, so runs within it stay in range.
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

// As the I or l in outlined lettering, which has other letters beside it.
bool is_letter(zone_run& run, const trap_object& rule) {
  constexpr double kSame = .15, kWider = 2.5;
  const pixel_box& box = rule.box;
  const int32_t height = box.y2 - box.y1 + 1, width = box.x2 - box.x1 + 1;
  const auto is_near = [&](int32_t one, int32_t other) {
    return std::abs(one - other) <= kSame * height;
  };
  return height > width &&
         run.objects.tree().any(
             {box.x1 - height, box.y1, box.x2 + height, box.y2}, [&](uint32_t number) {
               const trap_object& other = *run.objects.object(number);
               const pixel_box& beside = other.box;
               return other.colour == rule.colour && is_near(beside.y2, box.y2) &&
                      is_near(beside.y1, box.y1) && beside.x2 - beside.x1 > kWider * width;
             });
}

// Programs make blends of strips that abut.
bool is_strip(zone_run& run, const trap_object& rule) {
  const pixel_box& box = rule.box;
  const auto wide = int32_t(4 * rule.lines_of_shape->width) + 1;
  const bool upright = box.y2 - box.y1 > box.x2 - box.x1;
  const int64_t size = std::max(box.x2 - box.x1, box.y2 - box.y1);
  return run.objects.tree().any(
      {box.x1 - 1, box.y1 - 1, box.x2 + 1, box.y2 + 1}, [&](uint32_t number) {
        const pixel_box &beside = run.objects.object(number)->box, both = unite(beside, box);
        const auto across = [&](const pixel_box& of) {
          return upright ? of.x2 - of.x1 : of.y2 - of.y1;
        };
        const int64_t along = upright ? std::min(beside.y2, box.y2) - std::max(beside.y1, box.y1)
                                      : std::min(beside.x2, box.x2) - std::max(beside.x1, box.x1);
        return 2 * along > size && across(beside) < wide &&
               across(both) > std::max(across(box), across(beside));
      });
}

// Dots among many of like size are a tone, whose traps would close it.
bool find_tone(zone_run& run, trap_object& object, PixelPolygons& polygons) {
  constexpr int32_t kMany = 16;
  constexpr float kNear = 16, kLarger = 1.5;
  const float width = object.lines_of_shape->width;
  const trap_param_record& record = run.settings.record;
  const double trap = record.trap_width * page_frame.resolution_x / 72;
  // A dot so wide that the ratio limit allows it the whole trap needs no line width.
  if (record.trap_width_ratio_limit * width >= trap) return true;
  int32_t dots = object.lines_of_shape->dots;
  const auto reach = int32_t(kNear * width);
  const pixel_box& box = object.box;
  bool found = true;
  // Those of a chart may have any colour, and heat maps have thousands of cells.
  int patience = object.first().kind == DlKind::rect ? 24 : 64;
  run.objects.tree().any(
      {box.x1 - reach, box.y1 - reach, box.x2 + reach, box.y2 + reach}, [&](uint32_t number) {
        trap_object& other = *run.objects.object(number);
        // Each box met uses up patience, also those of another colour and the object itself. When
        // it runs out the search ends, and the dots counted so far decide.
        if (--patience < 0 || other.colour != object.colour || &other == &object)
          return patience < 0;
        if (!other.lines_of_shape) found = find_lines(other, polygons);
        const auto [smaller, larger] = std::minmax(width, other.lines_of_shape->width);
        // Lines have no dots and add nothing here, and shapes without a width fail the comparison.
        if (found && larger < kLarger * smaller) dots += other.lines_of_shape->dots;
        return !found || dots >= kMany;
      });
  if (dots >= kMany) object.line_width = width;
  return found;
}

struct TrapPixels {
  int32_t across, down;
};

// The narrowest of all zones, in whole pixels. A width of .25 gives 2 at 600 dpi, and at 100 dpi
// the 0 is raised to 1, so that the distances made from it are never empty.
TrapPixels narrowest_trap() {
  float width = 1000;
  for (const trap_zone& zone : trap_zones())
    width = std::min(width, zone.settings.record.trap_width);
  const auto pixels = [&](double resolution) {
    return int32_t(std::clamp(std::round(width * resolution / 72), 1.0, 1000.0));
  };
  return {pixels(page_frame.resolution_x), pixels(page_frame.resolution_y)};
}

// Of shapes that lie close together.
bool find_groups(std::span<const dl_member> shapes, TrapPixels trap,
                 std::vector<std::vector<uint32_t>>& groups) {
  constexpr int32_t kNear = 4;  // traps
  const int32_t x = kNear * trap.across, y = kNear * trap.down;
  BoxTree tree;
  for (size_t i = 0; i < shapes.size(); ++i) {
    if (!tree.add(shapes[i].bounds, uint32_t(i))) return false;
  }
  tree.build();
  std::vector<bool> is_known(shapes.size());
  for (uint32_t first = 0; first < shapes.size(); ++first) {
    if (is_known[first]) continue;
    is_known[first] = true;
    std::vector<uint32_t>& group = groups.emplace_back(1, first);
    // The group grows while it is walked, hence the index; the box belongs to `shapes` and stays
    // where it is.
    for (size_t i = 0; i < group.size(); ++i) {
      const pixel_box& box = shapes[group[i]].bounds;
      tree.any({box.x1 - x, box.y1 - y, box.x2 + x, box.y2 + y}, [&](uint32_t near) {
        if (!is_known[near]) group.push_back(near);
        is_known[near] = true;
        // Never satisfied, so that the tree shows all that are near.
        return false;
      });
    }
  }
  return true;
}

// Most of them are as high, and no line: letters have traps by their size, and dots by theirs.
bool is_lettering(std::span<const dl_member> shapes, std::span<const uint32_t> group) {
  constexpr double kLower = .6, kHigher = 1.7, kSlim = .1, kWide = 1.6, kMost = .7;
  std::vector<double> heights;
  for (uint32_t number : group)
    heights.push_back(shapes[number].bounds.y2 - shapes[number].bounds.y1 + 1.0);
  const auto middle = heights.begin() + std::ssize(heights) / 2;
  std::ranges::nth_element(heights, middle);
  const double usual = *middle;
  const auto is_letter = [&](uint32_t number) {
    const pixel_box& box = shapes[number].bounds;
    const double width = box.x2 - box.x1 + 1.0, height = box.y2 - box.y1 + 1.0;
    return height >= kLower * usual && height <= kHigher * usual && width >= kSlim * height &&
           width <= kWide * height;
  };
  return double(std::ranges::count_if(group, is_letter)) > kMost * double(group.size());
}

// The result tells only whether the work succeeded; `is_one` holds the answer and must be false on
// entry, since lettering leaves it untouched.
bool is_engraving(std::span<const dl_member> shapes, std::span<const uint32_t> group,
                  TrapPixels trap, bool& is_one) {
  if (is_lettering(shapes, group)) return true;
  std::vector<dl_member> members;
  pixel_box box = kNoPixels;
  for (uint32_t number : group) {
    members.push_back(shapes[number]);
    box = unite(box, shapes[number].bounds);
  }
  StrokeCount count;
  const auto add = [&](int32_t y, int32_t x1, int32_t x2) { count.add(y, x1, x2); };
  if (!for_runs_of_pieces(members, box, add)) return false;
  // The pieces of a mosaic leave as little between them.
  const StrokeWidths widths(count, box, false, trap.across, trap.down),
      strokes(count, box, true, trap.across, trap.down);
  is_one = widths.are_engraved && strokes.are_thin;
  // The first stands for all, because find_engravings() puts only pieces with the same rule
  // together.
  if (!is_one || !is_even_odd(*members[0].object)) return true;
  // What two of them share would be a hole in their common outline.
  constexpr double kMost = 1.02;
  // Pixels that two pieces share are counted once for each. Against 10000 inside the whole, a sum
  // of 10200 or more is too much overlap.
  int64_t pixels = 0;
  for (const dl_member& member : members) {
    if (!for_runs_of_object(*member.object, member.bounds,
                            [&](int32_t, int32_t x1, int32_t x2) { pixels += x2 - x1 + 1; })) {
      return false;
    }
  }
  is_one = double(pixels) < kMost * double(count.inside());
  return true;
}

}  // namespace

// Only neighbours in the list with the same state, colour and rule can change places, and only
// within their run. The numbers go on from one run to the next, so no two engravings have the
// same.
bool find_engravings(std::span<dl_member> pieces, std::vector<uint32_t>& engravings) {
  constexpr size_t kMany = 16;
  engravings.assign(pieces.size(), 0);
  const TrapPixels trap = narrowest_trap();
  const auto is_shape = [](const dl_object& object) {
    return object.kind == DlKind::fill && object.trap_role == TrapRole::shape &&
           !object.state->pattern;
  };
  const auto is_like = [&](const dl_object& one, const dl_object& other) {
    return is_shape(other) && one.state == other.state && one.color == other.color &&
           is_even_odd(one) == is_even_odd(other);
  };
  uint32_t count = 0;
  for (size_t first = 0, end; first < pieces.size(); first = end) {
    end = first + 1;
    if (!is_shape(*pieces[first].object)) continue;
    while (end < pieces.size() && is_like(*pieces[first].object, *pieces[end].object)) ++end;
    if (end - first < kMany) continue;
    const std::span shapes = pieces.subspan(first, end - first);
    std::vector<std::vector<uint32_t>> groups;
    if (!find_groups(shapes, trap, groups)) return false;
    std::vector<std::pair<uint32_t, dl_member>> numbered;
    // Copies, because `shapes` looks into `pieces`, which is written over below.
    for (const dl_member& shape : shapes) numbered.push_back({0, shape});
    for (const std::vector<uint32_t>& group : groups) {
      bool is_one = false;
      if (group.size() < kMany) continue;
      if (!is_engraving(shapes, group, trap, is_one)) return false;
      count += is_one;
      for (uint32_t shape : group) numbered[shape].first = is_one ? count : 0;
    }
    // Stable, so the order of painting is kept within each number. Pieces numbered 0, 1, 0, 2, 1
    // end up as the first, third, second, fifth and fourth.
    std::ranges::stable_sort(numbered, {}, &std::pair<uint32_t, dl_member>::first);
    for (size_t i = 0; i < numbered.size(); ++i)
      std::tie(engravings[first + i], shapes[i]) = numbered[i];
  }
  return true;
}

bool find_line(trap_object& object, bool& is_line) {
  PixelPolygons polygons;
  is_line = object.first().trap_role == TrapRole::stroke;
  if (is_line) return true;
  if (!object.lines_of_shape && !find_lines(object, polygons)) return false;
  is_line = object.lines_of_shape->longer > 0;
  return true;
}

// Dots are left to find_tone(). For lines, the group spreads through neighbours of the same colour
// until there are four lines, then the ink around the object decides. Only this object gets a
// `line_width`; the others need a call of their own.
bool find_engraving(zone_run& run, trap_object& object) {
  constexpr int32_t kMany = 4;
  constexpr size_t kMostNear = 16;
  constexpr float kNear = 12;  // times its width
  PixelPolygons polygons;
  if (!object.lines_of_shape && !find_lines(object, polygons)) return false;
  if (object.lines_of_shape->width == 0) return true;
  if (object.lines_of_shape->dots > 0) return find_tone(run, object, polygons);
  std::vector<const trap_object*> group = {&object};
  // A shape that holds four long lines itself needs no neighbours.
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
      // Also ends the search in crowded places, where looking at all the neighbours would cost too
      // much.
      return !found || lines >= kMany || group.size() > kMostNear;
    };
    run.objects.tree().any(near, are_enough);
    if (!found) return false;
    if (group.size() > kMostNear) break;
  }
  bool is_line = false;
  const bool is_rule = object.lines_of_shape->are_rules;
  // A rule needs no company, but must not be a strip of a blend or a letter. Other lines need four
  // together, or they keep the whole trap.
  if (is_rule ? is_strip(run, object) || is_letter(run, object) : lines < kMany) return true;
  if (!is_line_of_its_own(group, is_line)) return false;

  if (is_line) object.line_width = object.lines_of_shape->width;
  return true;
}

}  // namespace rip
