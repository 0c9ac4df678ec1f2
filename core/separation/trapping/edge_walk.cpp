// An edge list as polygons again.
//
// The list lacks the segments that lay above, below or right of its box. Where some are missing,
// both ends of the gap lie there too, so a bridge round the box's right side changes no pixel in
// it.
#include <algorithm>
#include <utility>

#include "core/geometry/edge_scan.h"
#include "core/separation/trapping/pixel_polygons.h"

namespace rip {

namespace {

class EdgeWalk {
 public:
  EdgeWalk(const edge_list& list, const pixel_box& box, PixelPolygons& polygons)
      : list_(list), box_(box), polygons_(polygons) {}

  bool follow(const edge_chain& chain) {
    if (!read_points(chain)) return false;
    if (chain.starts_piece && !close()) return false;
    if (!(open_ ? bridge_to(points_[0]) : begin(points_[0]))) return false;
    return std::ranges::all_of(points_, [this](polygon_point point) { return line_to(point); });
  }

  bool close() {
    if (!std::exchange(open_, false)) return true;
    if (!bridge_to(start_)) return false;
    if (!polygons_.back().starts) polygons_.pop();  // the start once more
    return true;
  }

 private:
  // In the direction of the path.
  bool read_points(const edge_chain& chain) {
    points_.clear();
    polygon_point at = {chain.x, chain.y, false};
    if (!points_.push(at)) return false;
    for (const uint32_t* run = list_.runs() + chain.first_run;
         run != list_.runs() + chain.end_run;) {
      const RunStep step = next_run(run);
      at.x += step.dx;
      at.y += step.dy;
      if (!points_.push(at)) return false;
    }
    if (chain.direction < 0) std::ranges::reverse(points_);
    return true;
  }

  bool begin(polygon_point point) {
    open_ = true;
    start_ = point;
    return polygons_.push({point.x, point.y, true});
  }

  bool is_at(polygon_point point) {
    return polygons_.back().x == point.x && polygons_.back().y == point.y;
  }

  bool line_to(polygon_point point) { return is_at(point) || polygons_.push(point); }

  bool bridge_to(polygon_point point) {
    if (is_at(point)) return true;
    const polygon_point from = polygons_.back();
    // Clear of the box also after it has been widened.
    const int32_t right = std::max({from.x, point.x, box_.x2 + 2});
    return line_to({right, from.y, false}) && line_to({right, point.y, false}) && line_to(point);
  }

  const edge_list& list_;
  pixel_box box_;
  PixelPolygons& polygons_;
  PixelPolygons points_;  // of the chain at hand
  polygon_point start_ = {};
  bool open_ = false;
};

}  // namespace

bool edge_list_for_trap_walk(const edge_list& list, const pixel_box& box, PixelPolygons& polygons) {
  GrowingArray<const edge_chain*, 16> as_built;
  if (!as_built.resize(list.chain_count)) return false;
  for (const edge_chain& chain : std::span(list.chains(), list.chain_count)) {
    as_built[chain.order] = &chain;
  }
  EdgeWalk walk(list, box, polygons);
  return std::ranges::all_of(as_built,
                             [&](const edge_chain* chain) { return walk.follow(*chain); }) &&
         walk.close();
}

}  // namespace rip
