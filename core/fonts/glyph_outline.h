// The outline of one glyph as its program draws it: points in glyph space, the advance, the box.
#pragma once

#include "core/graphics/paths/path.h"
#include "memory/growing_array.h"

namespace rip {

struct glyph_point {
  SegmentType type;
  int32_t x;
  int32_t y;
};

class GlyphOutline {
 public:
  // A moveto after a moveto takes its place. False after VMerror.
  [[nodiscard]] bool moveto(int32_t x, int32_t y);
  [[nodiscard]] bool lineto(int32_t x, int32_t y);
  [[nodiscard]] bool curveto(const int32_t (&x)[3], const int32_t (&y)[3]);
  [[nodiscard]] bool closepath();
  [[nodiscard]] bool append(SegmentType type, int32_t x, int32_t y);

  // The box around all points; empty without any.
  ps_box box() const;
  // Appends the outline to a path, transformed and then moved by `offset`.
  [[nodiscard]] bool to_path(path_record& path, const ps_matrix& matrix, ps_point offset) const;

  GrowingArray<glyph_point, 256> points;
  bool has_marks = false;  // something other than movetos
  bool width_given = false;
  int32_t width_x = 0;
  int32_t width_y = 0;
  size_t last_moveto = 0;
};

}  // namespace rip
