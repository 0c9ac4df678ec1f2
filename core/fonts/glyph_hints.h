// Hints of a glyph: stems that are to fall on whole pixels.
#pragma once

#include <cstdint>

namespace rip {

class GlyphHints {
 public:
  void add_hstem(int32_t /*y*/, int32_t /*dy*/) {}
  void add_vstem(int32_t /*x*/, int32_t /*dx*/) {}
  void toggle_dot_section() {}
  void clear() {}
  void subpath_ended() {}
  void map_point(int32_t& /*x*/, int32_t& /*y*/) {}
  void map_curve(int32_t (&/*x*/)[3], int32_t (&/*y*/)[3]) {}
  bool flex_is_flat(int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t) { return false; }
};

}  // namespace rip
