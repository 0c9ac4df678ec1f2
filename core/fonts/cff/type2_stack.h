// The operands of a Type 2 charstring, and the operators that only compute with them.
#pragma once

#include <span>

#include "core/interp/object.h"
#include "memory/growing_array.h"

namespace rip {

class Type2Stack {
 public:
  // Takes the font's design vectors. False when they are no arrays of numbers, or without memory.
  [[nodiscard]] bool set_up(const ps_object& font, int32_t transient_size);

  [[nodiscard]] bool push(double value) {
    if (count_ == kRoom) return false;
    values_[count_++] = value;
    return true;
  }
  double pop() { return values_[--count_]; }
  size_t count() const { return count_; }
  std::span<const double> values() const { return {values_, count_}; }
  void clear() { count_ = 0; }

  // By the code behind the escape.
  static bool computes(int code);
  // These answer false for operands that are missing or out of range.
  [[nodiscard]] bool compute(int code);
  [[nodiscard]] bool blend();

 private:
  static constexpr size_t kRoom = 48;

  int64_t pop_whole();
  double* transient(int64_t first, int64_t count);
  bool combine(int code);
  bool index();
  bool roll();
  bool exchange_with_registry(bool store);

  double values_[kRoom];
  size_t count_ = 0;
  GrowingArray<double, 32> transient_;  // grows to transient_size_ as it is used
  int64_t transient_size_ = 0;
  GrowingArray<double, 16> registry_[3];
  uint32_t seed_ = 1;
};

}  // namespace rip
