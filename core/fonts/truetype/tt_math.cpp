// Roots, unit vectors, rounding and scaling.
#include "core/fonts/truetype/tt_math.h"

#include <bit>
#include <cmath>

namespace rip {

F26Dot6 tt_f26_mul(F26Dot6 a, F26Dot6 b) {
  constexpr int64_t kLargestShort = 46340;  // whose square has 31 bits
  int64_t product = int64_t{a} * b;
  // The two ways differ only for a negative product exactly halfway. 46368 * -1 is -724.5 * 64
  // and, being wide, gives -725, away from zero; the short way would round it up to -724.
  bool wide = tt_magnitude(a) > kLargestShort || tt_magnitude(b) > kLargestShort;
  return tt_wrap(wide && product < 0 ? -((32 - product) >> 6) : (product + 32) >> 6);
}

F26Dot6 tt_f26_div(F26Dot6 a, F26Dot6 b) {
  if (b == 0) return a < 0 ? INT32_MIN : INT32_MAX;
  return tt_saturate(int64_t{a} * 64 / b);
}

F2Dot30 tt_frac_sqrt(F2Dot30 value) {
  if (value < 0) return INT32_MIN;
  int64_t square = int64_t{value} << 30;
  auto root = static_cast<int64_t>(std::sqrt(static_cast<double>(square)));
  if (root * root > square) --root;  // the double may have been rounded up to a whole number
  // A remainder above root means that the square lies beyond (root + 1/2) squared, so this rounds
  // to the nearest.
  return static_cast<F2Dot30>(square - root * root > root ? root + 1 : root);
}

TtVector tt_unit_vector(TtVector vector) {
  auto larger = static_cast<uint64_t>(std::max(tt_magnitude(vector.x), tt_magnitude(vector.y)));
  if (larger == 0) return {kUnitOne, 0};
  // The larger component is raised to 30 bits to keep precision when short lines are divided. {3,
  // 4} is shifted by 27 to 0.375 and 0.5, the length is 0.625, and the result is 0.6 and 0.8, or
  // 9830 and 13107.
  int shift = 30 - static_cast<int>(std::bit_width(larger));
  auto raised = [shift](int32_t v) { return shift >= 0 ? v * (1 << shift) : v >> -shift; };
  F2Dot30 x = raised(vector.x), y = raised(vector.y);
  F2Dot30 length = tt_frac_sqrt(tt_saturate(int64_t{tt_frac_mul(x, x)} + tt_frac_mul(y, y)));
  return {(tt_frac_div(x, length) + 0x8000) >> 16, (tt_frac_div(y, length) + 0x8000) >> 16};
}

F2Dot14 tt_vectors_dot(TtVector projection, TtVector freedom) {
  F2Dot14 dot =
      tt_short_frac_dot(projection.x, freedom.x) + tt_short_frac_dot(projection.y, freedom.y);
  // Vectors nearly at right angles get a full-sized dot product of the same sign, so the result is
  // never 0 or close to it; 0 itself becomes plus one.
  if (tt_magnitude(dot) >= kUnitOne / 16) return dot;
  return dot < 0 ? -kUnitOne : kUnitOne;
}

F16Dot16 tt_projected_stretch(TtVector stretch, TtVector projection) {
  if (projection.y == 0) return stretch.x;
  if (projection.x == 0) return stretch.y;
  return tt_add(tt_short_frac_mul(stretch.x, tt_short_frac_dot(projection.x, projection.x)),
                tt_short_frac_mul(stretch.y, tt_short_frac_dot(projection.y, projection.y)));
}

F26Dot6 TtRounding::round(F26Dot6 value) const {
  int64_t size = tt_magnitude(value);
  switch (kind) {
    case grid:
      size = (size + 32) & ~63;
      break;
    case half_grid:
      size = (size & ~63) + 32;
      break;
    case double_grid:
      size = (size + 16) & ~31;
      break;
    case down:
      size &= ~63;
      break;
    case up:
      size = (size + 63) & ~63;
      break;
    case off:
      break;
    case super:
      size = ((size + threshold - phase) & -period) + phase;
      break;
    case super45:
      // This period is no power of two, so a mask alone won't do. With a period of about 0.7071
      // pixels, 90 divides to 127, is cut to 64, and multiplies back to 45.
      size = tt_frac_div(tt_wrap(size + threshold - phase), fine_period) & ~63;
      size = int64_t{tt_frac_mul(tt_wrap(size), fine_period)} + phase;
      break;
  }
  // A phase larger than the value can push the size below 0; the phase is then the smallest result
  // on the value's own side.
  if (size < 0 && value != 0) size = phase;  // rounding never changes the sign
  return tt_wrap(value < 0 ? -size : size);
}

TtRounding tt_set_super_round(TtRounding::Kind kind, int32_t selector) {
  constexpr F26Dot6 kPeriods[] = {32, 64, 128, 999};
  constexpr F2Dot30 kFinePeriods[] = {379625062, 759250125, 1518500250, 999};  // times sqrt(1/2)
  TtRounding rounding{kind};
  int choice = selector >> 6 & 3, quarters = selector >> 4 & 3, eighths = selector & 15;
  rounding.fine_period = kFinePeriods[choice];
  F26Dot6 period =
      kind == TtRounding::super ? kPeriods[choice] : (rounding.fine_period + 0x800000) >> 24;
  rounding.period = period;
  rounding.phase = (quarters * period + 2) >> 2;
  // Selector 0x48 gives period 64, phase 0 and threshold (4 * 64 + 4) >> 3 = 32, which is rounding
  // to the nearest pixel.
  rounding.threshold = eighths == 0 ? period - 1 : ((eighths - 4) * period + 4) >> 3;
  return rounding;
}

TtScale::TtScale(F16Dot16 ppem, int32_t units_per_em)
    : numerator_(ppem), denominator_(int64_t{units_per_em} * kFixedOne) {
  // One common factor of two is left in. At 12 pixels and 2048 units the fraction becomes 6 /
  // 1024, and with the 64 below 384 / 1024, a shift by 10.
  int common = std::countr_zero(static_cast<uint64_t>(numerator_ | denominator_)) - 1;
  if (common > 0) {
    numerator_ >>= common;
    denominator_ >>= common;
  }
  // The factor stays exact, where taking 64 off a small denominator would not.
  numerator_ *= 64;
  if (numerator_ >= 32768) {
    factor_ = tt_wide_div(numerator_ * kFixedOne, denominator_);
  } else if (std::has_single_bit(static_cast<uint64_t>(denominator_))) {
    method_ = Method::shift;
    shift_ = std::countr_zero(static_cast<uint64_t>(denominator_));
  } else {
    method_ = Method::divide;
  }
}

}  // namespace rip
