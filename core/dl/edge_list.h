// A filled shape as edges: chains of segments that run down the page, each with the direction in
// which the path went, ready to be scanned band by band.
//
// A shape paints every pixel that it touches. A path point belongs to the pixel
// floor(v + 2^-14), so a square from 10 to 20 covers the pixels 10 to 20.
#pragma once

#include <cstdint>

#include "core/dl/device_operations.h"
#include "core/graphics/clip.h"
#include "memory/growing_array.h"

namespace rip {

enum FillRule : FillFlags {
  kFillNonzero = 0x10,
  kFillEvenOdd = 0x20,
  kFillThinLine = 0x01,  // one pixel wide, also where it runs half-way between two
};

// One piece of the path that never turns upwards, from its top to its bottom.
struct edge_chain {
  int32_t x;
  int32_t y;
  int32_t bottom;      // its last scanline
  uint32_t first_run;  // into the list's run words
  uint32_t end_run;
  uint32_t order;     // in which it was built
  int8_t direction;   // +1 when the path went down, -1 when it went up
  bool starts_piece;  // the path was lifted before it
};

// One block: this header, the chains with the topmost first, the run words.
struct edge_list {
  size_t size;
  uint32_t chain_count;
  uint32_t run_count;
  pixel_box extents;   // of all chains
  bool right_clipped;  // parts beyond the right edge of the clip were left out

  const edge_chain* chains() const { return reinterpret_cast<const edge_chain*>(this + 1); }
  const uint32_t* runs() const { return reinterpret_cast<const uint32_t*>(chains() + chain_count); }
};

// A segment is one run word: dx with its sign in the high half, dy in the low half. Segments that
// do not fit are kLongRun followed by dx and dy.
constexpr uint32_t kLongRun = 0x80000000;

// Builds one edge list, point by point. What lies above, below or right of the clip box is left
// out.
class EdgeBuilder {
 public:
  explicit EdgeBuilder(const pixel_box& clip) : clip_(clip) {}

  void edge_moveto(int32_t x, int32_t y);
  // False after VMerror.
  [[nodiscard]] bool fill_edge_lineto(int32_t x, int32_t y);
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

  bool outside(int32_t x, int32_t y);
  bool end_chain();
  bool add_run(int32_t dx, int32_t dy);

  pixel_box clip_;
  int32_t x_ = 0;
  int32_t y_ = 0;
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
void dl_fill_shape_free(edge_list* list);
bool dl_shapes_equal(const edge_list& a, const edge_list& b);

// False when the list paints nothing within the clip.
[[nodiscard]] bool edge_list_bounds(const edge_list& list, const pixel_box& clip,
                                    pixel_box& bounds);

// Calls `span` (argument, y, first x, last x) for every run of painted pixels within the box, row
// by row and from left to right; neighbouring runs do not touch. Stops with false when `span`
// answers it, and after VMerror.
using SpanCallback = bool (*)(void* argument, int32_t y, int32_t x1, int32_t x2);
[[nodiscard]] bool scan_edge_list(const edge_list& list, FillFlags rule, const pixel_box& box,
                                  SpanCallback span, void* argument);

}  // namespace rip
