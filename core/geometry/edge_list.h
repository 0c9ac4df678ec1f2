// A filled shape as edges: chains of segments that run down the page, each with the direction in
// which the path went, ready to be scanned band by band.
//
// A shape paints every pixel that it touches. A path point belongs to the pixel
// floor(v + 2^-14), so a square from 10 to 20 covers the pixels 10 to 20.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/geometry/pixel_box.h"

namespace rip {

// FillRule values, and which kind of shape it is.
using FillFlags = uint32_t;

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
