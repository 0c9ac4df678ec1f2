// What the kinds of functions share: how they are made and how they read their parameters.
#pragma once

#include "core/colour/functions/function.h"
#include "core/interp/dictmatch.h"

namespace rip {

struct file_record;

// What a function is read from. The samples or the text of a function that is a stream are what the
// stream holds.
struct FunctionSource {
  ps_object dict;
  ps_object stream;  // null for a dictionary
  int depth;         // levels of functions that may lie within this one
};

inline constexpr std::initializer_list<AllowedType> kArrayValue = {
    {PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}};

[[nodiscard]] function_ptr sampled_function_create();
[[nodiscard]] function_ptr exponential_function_create();
[[nodiscard]] function_ptr stitching_function_create();
[[nodiscard]] function_ptr calculator_function_create();

// The elements of an array, which must be numbers. False after raising an error.
[[nodiscard]] bool read_numbers(const ps_object& array, PoolArray<double>& numbers);
[[nodiscard]] bool read_intervals(const ps_object& array, PoolArray<Interval>& intervals);

// A file that data is read from, brought to its beginning.
[[nodiscard]] bool rewind_source(const ps_object& source, file_record*& file);

inline double interpolate(double value, Interval from, Interval to) {
  return (value - from.low) / (from.high - from.low) * (to.high - to.low) + to.low;
}

// An end of the domain strictly inside the interval. True when there is nothing further to look
// for.
inline bool break_at_domain_end(Interval where, Interval domain, FunctionBreak& found) {
  if (domain.low <= where.low && domain.high >= where.high) return false;
  if (domain.low > where.low) {
    if (domain.low < where.high) found = {FunctionBreak::jump, domain.low};
  } else if (domain.high > where.low) {
    found = {FunctionBreak::jump, domain.high};
  }
  return true;
}

}  // namespace rip
