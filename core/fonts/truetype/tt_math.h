// The scaler's arithmetic. Fonts are hinted to the last bit of it, so everything is in integers:
// sums wrap at 32 bits, products and quotients are rounded and saturate.
#pragma once

#include <algorithm>
#include <cstdint>

namespace rip {

using F26Dot6 = int32_t;   // pixels in 1/64
using F16Dot16 = int32_t;  // sizes, factors
using F2Dot30 = int32_t;
using F2Dot14 = int32_t;  // unit vectors; 16 bits of it

constexpr F16Dot16 kFixedOne = 0x10000;
constexpr F2Dot14 kUnitOne = 0x4000;

constexpr int32_t tt_wrap(int64_t value) {
  return static_cast<int32_t>(value);
}
constexpr int32_t tt_add(int32_t a, int32_t b) {
  return tt_wrap(int64_t{a} + b);
}
constexpr int32_t tt_sub(int32_t a, int32_t b) {
  return tt_wrap(int64_t{a} - b);
}
constexpr int64_t tt_magnitude(int64_t value) {
  return value < 0 ? -value : value;
}
constexpr int32_t tt_saturate(int64_t value) {
  return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
}

struct TtVector {
  int32_t x = 0;
  int32_t y = 0;

  bool operator==(const TtVector&) const = default;
};
constexpr TtVector operator+(TtVector a, TtVector b) {
  return {tt_add(a.x, b.x), tt_add(a.y, b.y)};
}
constexpr TtVector operator-(TtVector a, TtVector b) {
  return {tt_sub(a.x, b.x), tt_sub(a.y, b.y)};
}

constexpr int32_t tt_wide_div(int64_t dividend, int64_t divisor) {
  bool negative = (dividend < 0) != (divisor < 0);
  if (divisor == 0) return negative ? INT32_MIN : INT32_MAX;
  int64_t quotient = (tt_magnitude(dividend) + tt_magnitude(divisor) / 2) / tt_magnitude(divisor);
  return tt_saturate(negative ? -quotient : quotient);
}
constexpr int32_t tt_long_mul_div(int32_t a, int32_t b, int32_t c) {
  return tt_wide_div(int64_t{a} * b, c);
}
constexpr int32_t tt_fix_mul(int32_t a, F16Dot16 b) {
  return tt_saturate((int64_t{a} * b + 0x8000) >> 16);
}
constexpr F16Dot16 tt_fix_div(int32_t a, int32_t b) {
  return tt_wide_div(int64_t{a} * kFixedOne, b);
}
constexpr int32_t tt_frac_mul(int32_t a, F2Dot30 b) {
  return tt_saturate((int64_t{a} * b + (1 << 29)) >> 30);
}
constexpr F2Dot30 tt_frac_div(int32_t a, int32_t b) {
  return tt_wide_div(int64_t{a} * (1 << 30), b);
}
// Halves are rounded away from zero.
constexpr int32_t tt_short_frac_mul(int32_t a, F2Dot14 b) {
  int64_t product = int64_t{a} * b;
  return tt_wrap((product + (product < 0 ? 0x1fff : 0x2000)) >> 14);
}
constexpr F2Dot14 tt_short_frac_dot(F2Dot14 a, F2Dot14 b) {
  return (a * b + 0x2000) >> 14;
}
F26Dot6 tt_f26_mul(F26Dot6 a, F26Dot6 b);
F26Dot6 tt_f26_div(F26Dot6 a, F26Dot6 b);
F2Dot30 tt_frac_sqrt(F2Dot30 value);

// In 2.14. A vector of no length points along the x axis.
TtVector tt_unit_vector(TtVector vector);
// How much of a step along `freedom` shows along `projection`; never near 0.
F2Dot14 tt_vectors_dot(TtVector projection, TtVector freedom);
// How much a distance along `projection` is stretched by the factors of the two axes.
F16Dot16 tt_projected_stretch(TtVector stretch, TtVector projection);

// The round state. Pixels have the size that fonts expect, so no distance is compensated for the
// engine.
struct TtRounding {
  enum Kind : uint8_t { grid, half_grid, double_grid, down, up, off, super, super45 };

  Kind kind = grid;
  F26Dot6 period = 64;  // these four for the two kinds of super rounding
  F26Dot6 phase = 0;
  F26Dot6 threshold = 0;
  F2Dot30 fine_period = 0;

  F26Dot6 round(F26Dot6 value) const;
};
TtRounding tt_set_super_round(TtRounding::Kind kind, int32_t selector);

// From font units to pixels. Which of three ways is taken decides the last bit.
class TtScale {
 public:
  TtScale() = default;
  TtScale(F16Dot16 ppem, int32_t units_per_em);

  F26Dot6 operator()(int32_t units) const {
    if (method_ == Method::multiply) return tt_fix_mul(units, factor_);
    int64_t product = int64_t{units} * numerator_, half = denominator_ / 2;
    if (method_ == Method::shift) return tt_wrap((product + half) >> shift_);
    return tt_wrap((product + (product < 0 ? -half : half)) / denominator_);
  }
  TtVector operator()(TtVector units) const { return {(*this)(units.x), (*this)(units.y)}; }

 private:
  enum class Method : uint8_t { multiply, shift, divide };

  Method method_ = Method::multiply;
  F16Dot16 factor_ = 0;
  int64_t numerator_ = 0;
  int64_t denominator_ = 1;
  int shift_ = 0;
};

}  // namespace rip
