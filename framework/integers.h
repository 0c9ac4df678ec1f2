// Numbers that become integers of a narrower type without surprises. Whether one fits unchanged is
// std::in_range.
#pragma once

#include <limits>
#include <utility>

namespace rip {

// The nearest value that the type has.
template <typename Integer, typename From>
constexpr Integer bounded(From value) {
  using Limits = std::numeric_limits<Integer>;
  if (std::cmp_less(value, Limits::min())) return Limits::min();
  if (std::cmp_greater(value, Limits::max())) return Limits::max();
  return static_cast<Integer>(value);
}

// Towards zero; beyond the range the nearest value that the type has, and 0 for what is not a
// number.
template <typename Integer>
inline Integer integer_from_double(double value) {
  using Limits = std::numeric_limits<Integer>;
  // The largest value of a 64-bit type is no double; the power of two above it is.
  constexpr double kEnd = static_cast<double>(Limits::max() / 2 + 1) * 2;
  if (value >= kEnd) return Limits::max();
  if (value <= static_cast<double>(Limits::min())) return Limits::min();
  return value == value ? static_cast<Integer>(value) : Integer{0};
}

}  // namespace rip
