// The size and the shape at which glyphs are hinted.
//
// Instructions work on upright glyphs. So a transformation is taken apart: a size, by which control
// values are scaled; a factor for each axis, which stretches the outline before it is hinted; and
// the rest, which turns, mirrors or slants the hinted outline.
#pragma once

#include "core/fonts/truetype/tt_math.h"

namespace rip {

// x' = a x + c y, y' = b x + d y
struct TtMatrix {
  F16Dot16 a = kFixedOne;
  F16Dot16 b = 0;
  F16Dot16 c = 0;
  F16Dot16 d = kFixedOne;

  bool operator==(const TtMatrix&) const = default;
  TtVector operator()(TtVector v) const {
    return {tt_add(tt_fix_mul(v.x, a), tt_fix_mul(v.y, c)),
            tt_add(tt_fix_mul(v.x, b), tt_fix_mul(v.y, d))};
  }
};

struct TtShape {
  TtMatrix matrix;  // what is left of the transformation without the size
  TtVector stretch = {kFixedOne, kFixedOne};
  bool rotated = false;  // these two as GETINFO tells them
  bool stretched = false;

  bool is_plain() const { return stretch == TtVector{kFixedOne, kFixedOne}; }
  TtVector stretched_by(TtVector v) const {
    return {tt_fix_mul(v.x, stretch.x), tt_fix_mul(v.y, stretch.y)};
  }
  // From hinted points to what `wanted` makes of them without the stretch.
  TtMatrix unstretched(const TtMatrix& wanted) const;
};

// The shape of a component that has a matrix of its own, within a glyph of the shape `outer`.
TtShape tt_component_shape(const TtShape& outer, const TtMatrix& own);

struct TtSize {
  TtSize() = default;
  // `matrix` takes an em to pixels.
  TtSize(const TtMatrix& matrix, int32_t units_per_em, bool whole_ppem);

  // Below two pixels there is nothing to fit.
  bool takes_instructions(const TtShape& at) const;

  F16Dot16 ppem = 0;  // for outline and instructions
  int32_t rounded_ppem = 0;
  int32_t units_per_em = 1;
  TtScale scale;
  TtShape shape;
};

}  // namespace rip
