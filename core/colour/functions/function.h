// Function objects: numeric mappings that programs give as dictionaries, or as streams whose
// dictionaries have the same keys.
//
// Whoever uses a function reads it once and keeps it. It refers to procedures in PostScript VM, so
// it is not used any more after a restore has freed them.
#pragma once

#include <algorithm>
#include <memory>
#include <span>

#include "core/interp/object.h"
#include "memory/mm.h"

namespace rip {

struct FunctionSource;

struct Interval {
  double low, high;
  bool operator==(const Interval&) const = default;
};

inline double clip(double value, Interval interval) {
  // So that what is no number becomes the lower end.
  return value > interval.low ? std::min(value, interval.high) : interval.low;
}

// At a value where two pieces of a function meet, which of them counts.
enum class Side : bool { lower, upper };

// Where a function does not run on smoothly, for those who approximate it piece by piece.
struct FunctionBreak {
  enum Kind { none = -1, jump = 0, kink = 1 } kind = none;
  double position = 0;
};

constexpr int kMostFunctionValues = 256;  // inputs, and outputs

class ps_function {
 public:
  virtual ~ps_function() = default;

  // Inputs outside the domain count as its ends. False after raising an error.
  [[nodiscard]] virtual bool evaluate(const double* in, double* out, Side side) = 0;
  // Strictly inside the interval, along one input.
  [[nodiscard]] virtual bool find_break(int input, Interval where, FunctionBreak& found) = 0;

  std::span<const Interval> domain() const { return {domain_.get(), size_t(inputs)}; }
  // Empty when the function does not limit what it gives.
  std::span<const Interval> range() const { return {range_.get(), range_ ? size_t(outputs) : 0}; }

  static void* operator new(size_t size) noexcept { return mm_alloc(mm_pool_temp, size); }
  static void operator delete(void* block, size_t size) { mm_free(mm_pool_temp, block, size); }

  int inputs = 0;
  int outputs = 0;

 protected:
  friend std::unique_ptr<ps_function> function_read(const ps_object& object, int depth);
  // The keys of its kind; domain and range are there already.
  [[nodiscard]] virtual bool read(const FunctionSource& source) = 0;
  void clip_outputs(double* out) const;

 private:
  PoolArray<Interval> domain_, range_;
};

using function_ptr = std::unique_ptr<ps_function>;

// What may stand where a function is wanted: a procedure, or a dictionary or stream that
// function_read is to make sense of.
[[nodiscard]] bool function_operand_check(const ps_object& object);

// Null after raising an error. Functions may be made of others, `depth` levels of them.
[[nodiscard]] function_ptr function_read(const ps_object& object, int depth = 32);
// The same for colours.
[[nodiscard]] bool function_evaluate(ps_function& function, const float* in, float* out);
// What transfer functions and their like must be: a number from 0 to 1 becomes one from `lowest`
// to 1.
[[nodiscard]] bool function_check_unit(const ps_function& function, double lowest = 0);

// True for procedures that do nothing but arithmetic, so that they could be calculator functions.
bool calculator_procedure_check(const ps_object& procedure, int depth);

}  // namespace rip
