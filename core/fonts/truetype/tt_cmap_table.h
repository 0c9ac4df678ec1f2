// The subtables of `cmap`, checked strictly, for those who ask about all codes of a font.
#pragma once

#include "core/fonts/font_bytes.h"
#include "core/interp/errors.h"

namespace rip {

struct TtSubtable {
  uint16_t platform;
  uint16_t encoding;
  ByteSpan data;  // from its format to the end of the table
};

class TtCmapTable {
 public:
  static constexpr int kAny = -1;
  static constexpr int32_t kUncovered = -1;

  // The table stays where it is.
  PsError read(ByteSpan table);
  // With kAny for both, the one that suits best. Null when there is none.
  const TtSubtable* find(int platform, int encoding) const;

  // The glyph for each code up to the last that the subtable covers. False without memory.
  [[nodiscard]] static bool expand(const TtSubtable& subtable, GrowingArray<int32_t, 1>& glyphs);

 private:
  GrowingArray<TtSubtable, 8> subtables_;
};

}  // namespace rip
