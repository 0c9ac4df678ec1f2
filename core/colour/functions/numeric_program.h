// A procedure that only computes, as a list of steps that runs without the interpreter.
//
// The procedure is executed once on symbols. Stack operators, loops and whatever is constant are
// gone afterwards; what is left are steps that each compute one number from earlier ones. Both arms
// of a condition are computed and one is selected, so all colours take the same way and each step
// is a short loop over many of them. Where the procedure would raise an error a step gives NaN,
// which reaches the result; the interpreter is then asked, and raises it.
#pragma once

#include <span>

#include "core/interp/object.h"
#include "memory/mm.h"

namespace rip {

// clang-format off
enum class NumericOp : uint8_t {
  input, constant,
  add, sub, mul, div, idiv, mod, neg, abs,
  floor, ceiling, round, truncate, cvi,
  sqrt, exp, ln, log, sin, cos, atan,
  lt, le, eq, ne, both, either, opposite,  // truth is 1 or 0
  select,                                  // a when c is true, else b
  get, interpop, abcop,                    // a in the step's table
};
// clang-format on

struct numeric_step {
  NumericOp op;
  uint8_t a = 0, b = 0, c = 0;  // the steps whose results it takes
  float value = 0;              // of a constant
  uint32_t first = 0;           // which input, or where its table begins
  uint32_t length = 0;          // of its table
};

// What a step without a table makes of numbers that are known beforehand.
float numeric_step_value(NumericOp op, float a, float b);

class numeric_program {
 public:
  static constexpr int kMostSteps = 256;
  static constexpr int kLanes = 32;

  // The procedure finds `constants` on the stack and above them `inputs` reals. False, without an
  // error, when it does more than compute. Names count for what they mean now, and arrays for what
  // they hold now.
  bool compile(const ps_object& procedure, std::span<const ps_object> constants, int inputs,
               int outputs);
  bool compiled() const { return steps_ != nullptr; }

  // Up to kLanes sets of numbers, each a stride behind the last; `out` may be `in`. Answers a bit
  // for each set that the procedure fails on, and writes nothing for those.
  uint32_t run(const float* in, int in_stride, float* out, int out_stride, int count) const;

 private:
  template <int kCount>
  uint32_t run_lanes(const float* in, int in_stride, float* out, int out_stride, int count) const;

  int step_count_ = 0, outputs_ = 0;
  PoolArray<numeric_step> steps_;
  PoolArray<uint8_t> results_;  // the step that gives each output
  PoolArray<float> tables_;
};

}  // namespace rip
