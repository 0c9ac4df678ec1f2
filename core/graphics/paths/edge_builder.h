// Making edge lists from points and from paths.
#pragma once

#include <cmath>

#include "core/geometry/edge_list.h"
#include "core/graphics/paths/path.h"
#include "memory/growing_array.h"

namespace rip {

// Far outside every raster, and near enough for the products that stepping along an edge takes.
constexpr int32_t kFarthest = 1 << 29;

inline bool within_reach(ps_point point) {
  return std::fabs(point.x) < kFarthest && std::fabs(point.y) < kFarthest;
}

// Builds one edge list, point by point. What lies above, below or right of the clip box is left
// out.
class EdgeBuilder {
 public:
  explicit EdgeBuilder(const pixel_box& clip) : clip_(clip) {}

  void edge_moveto(int32_t x, int32_t y);
  // False after VMerror.
  [[nodiscard]] bool fill_edge_lineto(int32_t x, int32_t y);
  // The same from device space, where points may lie at any distance.
  void move_to(ps_point point);
  [[nodiscard]] bool line_to(ps_point point);
  // The list, in the page's pool and the caller's to free, or null when there is nothing to paint.
  // False after VMerror.
  [[nodiscard]] bool edge_list_close(edge_list*& list);

  // The point that the next segment starts from.
  int32_t x() const { return x_; }
  int32_t y() const { return y_; }

 private:
  struct Segment {
    int32_t dx;
    int32_t dy;
  };

  bool far_line_to(ps_point point);
  bool outside(int32_t x, int32_t y);
  bool end_chain();
  bool add_run(int32_t dx, int32_t dy);

  pixel_box clip_;
  int32_t x_ = 0;
  int32_t y_ = 0;
  ps_point exact_ = {};  // the last point, if it came from device space
  bool chain_open_ = false;
  bool lifted_ = true;  // the next chain starts a piece
  bool right_clipped_ = false;
  bool failed_ = false;
  // The chain being built, in the direction of the path.
  int32_t start_x_ = 0;
  int32_t start_y_ = 0;
  int8_t direction_ = 0;  // 0 while it is level
  GrowingArray<Segment, 64> segments_;

  GrowingArray<edge_chain, 16> chains_;
  GrowingArray<uint32_t, 64> runs_;
};

// The edges of a path in device space; curves are flattened with the tolerance in force. Open
// subpaths are closed. Null when there is nothing to paint. Without a clip box, that of the current
// graphics state counts.
[[nodiscard]] bool path_to_edge_list(const subpath_record* path, edge_list*& list);
[[nodiscard]] bool path_to_edge_list(const subpath_record* path, const pixel_box& clip,
                                     edge_list*& list);

}  // namespace rip
