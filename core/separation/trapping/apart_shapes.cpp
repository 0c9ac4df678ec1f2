/*
 * Sorts the polygons of a path or of traced pixels into shapes, each with its box and all of its
 * polygons. Both ways in take the polygons one by one through for_polygons and have shape_of find
 * the box and the direction. For paths, shapes_apart then joins by boxes and directions alone,
 * which may put neighbours together. For traced pixels, islands_of relies on the direction to tell
 * holes from outlines, and gives each hole to the smallest outline around it. Beyond kMostPolygons
 * both give an empty result.
 */
#include "core/separation/trapping/apart_shapes.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <utility>

#include "core/geometry/tile_lattice.h"

namespace rip {

namespace {

// Twice its area is below 0 for one that goes left.
ApartShape shape_of(std::span<const polygon_point> polygon, int64_t& twice_area) {
  // The polygon must have a point, since the sum starts with the edge from the last one to the
  // first. The square (0,0), (2,0), (2,2), (0,2) gives 8, twice its area, and so doesn't go left.
  ApartShape shape = {kNoPixels, false, {polygon.begin(), polygon.end()}};
  twice_area = 0;
  const polygon_point* last = &polygon.back();
  for (const polygon_point& point : polygon) {
    shape.box = unite(shape.box, {point.x, point.y, point.x, point.y});
    twice_area += int64_t(last->x) * point.y - int64_t(point.x) * last->y;
    last = &point;
  }
  shape.goes_left = twice_area < 0;
  return shape;
}

// Counts the edges that cross the height of `p` to its right; an odd number means inside. Level
// edges never pass the first test, which also keeps the division from having a zero below.
bool is_inside(const polygon_point& p, std::span<const polygon_point> polygon) {
  bool inside = false;
  const polygon_point* from = &polygon.back();
  for (const polygon_point& to : polygon) {
    if ((from->y > p.y) != (to.y > p.y)) {
      const double x = from->x + double(p.y - from->y) * (to.x - from->x) / (to.y - from->y);
      inside ^= p.x < x;
    }
    from = &to;
  }
  return inside;
}

}  // namespace

std::vector<ApartShape> shapes_apart(std::span<const polygon_point> all, FillFlags rule,
                                     size_t& lines) {
  std::vector<ApartShape> outlines, found;
  const bool is_few = for_polygons(all, [&](std::span<const polygon_point> polygon) {
    int64_t twice_area;
    ApartShape shape = shape_of(polygon, twice_area);
    constexpr int64_t kLong = 10;  // times as its width
    const int64_t side = std::max(shape.box.x2 - shape.box.x1, shape.box.y2 - shape.box.y1);
    // Adds to what the caller has in `lines`. A bar of 100 by 5 counts, as 500 * 10 is less than
    // 100 * 100; one of 100 by 20 doesn't.
    lines += std::abs(twice_area) / 2 * kLong < side * side;
    outlines.push_back(std::move(shape));
    return outlines.size() <= kMostPolygons;
  });
  if (!is_few) return {};
  // Some fonts write the holes first, which could then go to another letter.
  std::ranges::stable_sort(outlines, std::greater(),
                           [](const ApartShape& shape) { return pixels_in(shape.box); });
  for (ApartShape& shape : outlines) {
    // Slanted letters reach into each other's boxes, and holes lie in their letter's.
    const auto are_apart = [&](const ApartShape& other, const pixel_box& near, bool goes_left) {
      // With the nonzero rule, boxes from 0 to 10 and from 8 to 20 stay apart if both go the same
      // way, as neither holds the other. With the even-odd rule any overlap joins.
      pixel_box both;
      return !intersect(other.box, near, both) ||
             (!(rule & kFillEvenOdd) && other.goes_left == goes_left && both != other.box &&
              both != near);
    };
    // A hole may lie in the boxes of two letters, and only one of them is its own.
    const auto is_apart = [&, own = shape.box,
                           goes_left = shape.goes_left](const ApartShape& other) {
      // `own` and `goes_left` are copies from before any joining, while `shape` grows. A hole
      // within the boxes of two letters thus still meets the second after it has taken on the
      // direction of the first, and all three become one shape.
      return are_apart(other, shape.box, shape.goes_left) && are_apart(other, own, goes_left);
    };
    for (auto near = found.begin();
         (near = std::ranges::find_if_not(found, is_apart)) != found.end();) {
      // A hole takes on the direction of the letter around it, so that the joined shape is
      // compared as a letter from then on.
      if (unite(near->box, shape.box) == near->box) shape.goes_left = near->goes_left;
      shape.box = unite(shape.box, near->box);  // it may reach others now
      // The longer list is kept and the shorter one copied, so polygons don't keep their order.
      if (shape.polygons.size() < near->polygons.size()) shape.polygons.swap(near->polygons);
      shape.polygons.insert(shape.polygons.end(), near->polygons.begin(), near->polygons.end());
      found.erase(near);
    }
    found.push_back(std::move(shape));
  }
  return found;
}

std::vector<ApartShape> islands_of(std::span<const polygon_point> all) {
  std::vector<ApartShape> found, holes;
  const bool is_few = for_polygons(all, [&](std::span<const polygon_point> polygon) {
    int64_t twice_area;
    ApartShape shape = shape_of(polygon, twice_area);
    (shape.goes_left ? holes : found).push_back(std::move(shape));
    return found.size() + holes.size() <= kMostPolygons;
  });
  if (!is_few) return {};
  // With the smallest first, the search below ends at the innermost outline: a hole in a small
  // ring within a larger one goes to the small ring.
  std::ranges::stable_sort(found, std::less(),
                           [](const ApartShape& shape) { return pixels_in(shape.box); });
  std::vector<size_t> owners;  // before any has a hole
  for (const ApartShape& hole : holes) {
    const auto is_around = [&](const ApartShape& shape) {
      // One point is enough to test, as the edges of traced shapes don't cross.
      return unite(shape.box, hole.box) == shape.box && is_inside(hole.polygons[0], shape.polygons);
    };
    owners.push_back(size_t(std::ranges::find_if(found, is_around) - found.begin()));
  }
  // Holes are added only after all owners are known, since is_inside takes its points as one
  // closed polygon. A hole that has no outline around it is dropped.
  for (size_t i = 0; i < holes.size(); ++i) {
    if (owners[i] == found.size()) continue;
    std::vector<polygon_point>& owner = found[owners[i]].polygons;
    owner.insert(owner.end(), holes[i].polygons.begin(), holes[i].polygons.end());
  }
  return found;
}

}  // namespace rip
