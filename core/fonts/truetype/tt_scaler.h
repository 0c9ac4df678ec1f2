// The TrueType scaler: one font, set up to turn its glyphs into outlines at any size.
//
// The font program runs once, the control value program once for each size. Every glyph starts from
// what those two have left, so that it looks the same whatever was drawn before it.
#pragma once

#include "core/fonts/glyph_outline.h"
#include "core/fonts/truetype/tt_glyph.h"

namespace rip {

class TtScaler {
 public:
  TtError open(tt_font_record& record);
  const TtFont& font() const { return font_; }

  // `matrix` takes an em to pixels. The points of the outline are device space in units of `unit`
  // pixels.
  TtError render(tt_font_record& record, uint16_t glyph, const ps_matrix& matrix,
                 GlyphOutline& outline, double& unit);

 private:
  template <typename T>
  using Array = GrowingArray<T, 1>;

  // What programs write to.
  struct Values {
    Array<int32_t> storage;
    Array<F26Dot6> control_values;
    Array<TtPoint> twilight;

    [[nodiscard]] bool assign(const Values& other);
  };
  // What the font program has left, or the control value program at one size.
  struct Prepared {
    TtMatrix matrix;
    uint64_t last_use = 0;  // 0: nothing is prepared here
    TtSize size;
    TtGraphicsState state;
    Values values;
    Array<ByteSpan> functions;
    Array<TtInstructionDefinition> instructions;
  };

  TtError keep_table(tt_font_record& record, TtFont::Table table, Array<uint8_t>& copy);
  bool allocate();
  TtMemory memory_of(Prepared& prepared, Values& values);
  TtError run(Prepared& prepared, TtProgram kind, const Array<uint8_t>& program);
  TtError prepare(const TtMatrix& matrix, Prepared*& found);

  TtFont font_;
  Array<uint8_t> font_program_;  // copies: definitions point into them
  Array<uint8_t> control_program_;
  Array<uint8_t> control_units_;
  Prepared defined_;
  Prepared sizes_[4];
  uint64_t uses_ = 0;

  // For the glyph at hand.
  Values values_;
  Array<int32_t> stack_;
  Array<TtPoint> points_;
  Array<uint16_t> contour_ends_;
};

}  // namespace rip
