// A filled shape as edges: chains of segments that run down the page, each with the direction in
// which the path went, ready to be scanned band by band.
//
// A shape paints every pixel that it touches. A path point belongs to the pixel
// floor(v + 2^-14), so a square from 10 to 20 covers the pixels 10 to 20.
#pragma once

#include <cstdint>

#include "core/dl/device_operations.h"

namespace rip {

struct path_record;
struct subpath_record;
struct pixel_box;

enum FillRule : FillFlags {
  kFillNonzero = 0x10,
  kFillEvenOdd = 0x20,
  kFillRightClipped = 0x400,  // parts beyond the right edge of the clip were left out
  // Asks for the fill to join an overlap group: 0x80 filled shapes, 0x01 thin lines.
  kFillShape = 0x80,
  kFillThinLine = 0x01,
};

struct edge_list;

// Builds one edge list, point by point. What lies above, below or right of the clip box when the
// builder is made is left out.
class EdgeBuilder {
 public:
  EdgeBuilder();
  explicit EdgeBuilder(const pixel_box& clip);
  ~EdgeBuilder();
  EdgeBuilder(const EdgeBuilder&) = delete;
  EdgeBuilder& operator=(const EdgeBuilder&) = delete;

  void edge_moveto(int32_t x, int32_t y);
  // False after VMerror.
  [[nodiscard]] bool fill_edge_lineto(int32_t x, int32_t y);
  // The list, in the page's pool and the caller's to free, or null when there is nothing to paint.
  // False after VMerror.
  [[nodiscard]] bool edge_list_close(edge_list*& list);

  // The point that the next segment starts from.
  int32_t x() const;
  int32_t y() const;

 private:
  struct State;
  State* state_;
};

// The edges of a path in device space; curves are flattened with the tolerance in force. Open
// subpaths are closed. Null when there is nothing to paint.
[[nodiscard]] bool path_to_edge_list(const subpath_record* path, edge_list*& list);
void dl_fill_shape_free(edge_list* list);

// False when the list paints nothing within the clip.
[[nodiscard]] bool edge_list_bounds(const edge_list& list, const pixel_box& clip,
                                    bool right_clipped, pixel_box& bounds);

// Calls `span` (argument, y, first x, last x) for every run of painted pixels within the box, from
// the top line to the bottom one. Returns at once when it answers false.
using SpanCallback = bool (*)(void* argument, int32_t y, int32_t x1, int32_t x2);
[[nodiscard]] bool scan_edge_list(const edge_list& list, FillFlags rule, const pixel_box& box,
                                  SpanCallback span, void* argument);

}  // namespace rip
