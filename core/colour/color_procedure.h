// A job's procedure that takes numbers to numbers for every colour: compiled where it only
// computes, else run by the interpreter.
#pragma once

#include "core/colour/functions/numeric_program.h"

namespace rip {

class color_procedure {
 public:
  static constexpr size_t kMostArrays = 4;

  // Raises the error unless the object is a procedure that may be run. Below its inputs it finds
  // `arrays`, of numbers, which stay where they are as long as this does.
  [[nodiscard]] bool set(const ps_object& procedure, int inputs = 1, int outputs = 1,
                         std::span<const ps_object> arrays = {});

  // For `count` colours, each a stride behind the last; `out` may be `in`.
  [[nodiscard]] bool apply(const float* in, int in_stride, float* out, int out_stride,
                           int count) const;

 private:
  bool push_arrays() const;
  bool interpret(const float* in, float* out) const;

  ps_object procedure_ = ps_null();
  int inputs_ = 0, outputs_ = 0;
  numeric_program program_;
  std::span<const ps_object> arrays_;
  // In VM, since the procedure may keep them. Made when the interpreter first needs them.
  mutable ps_object array_copies_[kMostArrays] = {ps_null(), ps_null(), ps_null(), ps_null()};
};

// An executable array with the access for it; else typecheck or invalidaccess.
[[nodiscard]] bool color_procedure_check(const ps_object& procedure);
// True while the interpreter runs one. Colours can't be set then.
bool color_procedure_is_running();

}  // namespace rip
