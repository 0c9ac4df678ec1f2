// Arithmetic, storage and blending.
#include "core/fonts/cff/type2_stack.h"

#include <algorithm>
#include <cmath>

#include "core/interp/dict.h"
#include "core/interp/names.h"
#include "core/interp/operands.h"

namespace rip {
namespace {

// clang-format off
enum Escape {
  // Codes count on from the last one set by hand, so kOr is 4 and kRoll 30. They index kOperands,
  // which must stay in step.
  kAnd = 3, kOr, kNot, kStore = 8, kAbs, kAdd, kSub, kDiv, kLoad, kNeg, kEq, kDrop = 18, kPut = 20,
  kGet, kIfelse, kRandom, kMul, kSqrt = 26, kDup, kExch, kIndex, kRoll,
};
// How many operands each takes at least; -1 for codes that are something else.
constexpr int kOperands[] = {-1, -1, -1, 2, 2, 1, -1, -1, 4, 1, 2, 2, 2, 3, 1, 2,
                             -1, -1, 1, -1, 2, 1, 4, 0, 2, -1, 1, 1, 2, 1, 2};
// clang-format on

constexpr double kSmallest = 1.0 / 65536;  // of the format's numbers

}  // namespace

// Fills registry_ in the order of kVectors, so that blend finds the weights at 0. A vector that
// the font lacks leaves its place empty, and the operators that need it then fail.
bool Type2Stack::set_up(const ps_object& font, int32_t transient_size) {
  constexpr int32_t kLeast = 32, kMost = 65535;
  constexpr int kVectors[] = {sys::WeightVector, sys::NormalizedDesignVector,
                              sys::UserDesignVector};
  transient_size_ = std::clamp(transient_size, kLeast, kMost);
  for (size_t i = 0; i < std::size(kVectors); ++i) {
    const ps_object* vector = dict_lookup(font, kVectors[i]);
    if (!vector) continue;
    if (!vector->is_array() || !registry_[i].resize(vector->length)) return false;
    for (size_t j = 0; j < vector->length; ++j) {
      if (!number_object_to_double(registry_[i][j], vector->array[j])) return false;
    }
  }
  // The clamp has hidden the sign, so the size as given is tested: -1 fails, while 0 has become
  // 32.
  return transient_size >= 0;
}

// Cuts towards zero: -2.7 gives -2. What is too large, or NaN, becomes a limit of int32_t, so that
// the cast stays defined and sums of two results fit.
int64_t Type2Stack::pop_whole() {
  double value = pop();
  return std::fabs(value) < 1e9 ? static_cast<int64_t>(value) : value < 0 ? INT32_MIN : INT32_MAX;
}

// Null when they are not all there.
double* Type2Stack::transient(int64_t first, int64_t count) {
  if (first < 0 || count < 0 || first + count > transient_size_) return nullptr;
  // Entries appear as zeros up to the last one asked for, so one that was never stored reads as 0.
  while (transient_.size() < static_cast<size_t>(first + count)) {
    if (!transient_.push(0)) return nullptr;
  }
  return transient_.data() + first;
}

bool Type2Stack::combine(int code) {
  // The top is the right-hand operand: 5 3 sub takes 3 into b and 5 into a, and pushes 2.
  const double b = pop(), a = pop();
  switch (code) {
    case kAnd:
      return push(a != 0 && b != 0);
    case kOr:
      return push(a != 0 || b != 0);
    case kAdd:
      return push(a + b);
    case kSub:
      return push(a - b);
    case kMul:
      return push(a * b);
    case kDiv:
      return b != 0 && push(std::fabs(a / b) < kSmallest ? 0 : a / b);
    case kEq:
      return push(std::fabs(a - b) < kSmallest);
    default:
      return push(b) && push(a);  // exch
  }
}

bool Type2Stack::index() {
  // A negative depth counts as 0 and copies the top. Over 7 8 9, depth 1 picks the 8.
  auto depth = static_cast<size_t>(std::max<int64_t>(pop_whole(), 0));
  return depth < count_ && push(values_[count_ - 1 - depth]);
}

bool Type2Stack::roll() {
  const int64_t places = pop_whole(), count = pop_whole();
  if (count < 0 || static_cast<size_t>(count) > count_) return false;
  double* end = values_ + count_;
  // The remainder is brought into 0 to count - 1, for places may be negative: a b c rolled by 1
  // gives c a b, by -1 it gives b c a. A count of 0 must not reach the division.
  if (count > 1) std::rotate(end - count, end - (places % count + count) % count, end);
  return true;
}

bool Type2Stack::exchange_with_registry(bool store) {
  constexpr int64_t kLongestVector = 16;  // masters that a font can have
  // Popped in this order, top first; load has no place operand and starts at the vector's
  // beginning.
  const int64_t count = pop_whole(), first = pop_whole(), place = store ? pop_whole() : 0;
  const auto which = static_cast<size_t>(pop_whole());
  double* own = count <= kLongestVector ? transient(first, count) : nullptr;
  if (!own || which >= std::size(registry_) || registry_[which].empty() || place < 0 ||
      static_cast<size_t>(place + count) > registry_[which].size()) {
    return false;
  }
  double* vector = registry_[which].data() + place;
  std::copy_n(store ? own : vector, count, store ? vector : own);
  return true;
}

// To be asked before compute, which indexes the table without a check of its own.
bool Type2Stack::computes(int code) {
  return static_cast<size_t>(code) < std::size(kOperands) && kOperands[code] >= 0;
}

bool Type2Stack::compute(int code) {
  if (count_ < static_cast<size_t>(kOperands[code])) return false;
  double* entry;
  switch (code) {
    case kNot:
      return push(pop() == 0);
    case kAbs:
      return push(std::fabs(pop()));
    case kNeg:
      return push(-pop());
    case kSqrt:
      return values_[count_ - 1] >= 0 && push(std::sqrt(pop()));
    case kDrop:
      return pop(), true;
    case kDup:
      return push(values_[count_ - 1]);
    case kPut:
      if ((entry = transient(pop_whole(), 1))) *entry = pop();
      return entry;
    case kGet:
      return (entry = transient(pop_whole(), 1)) && push(*entry);
    case kIfelse:
      count_ -= 4;
      // The four operands still lie above the lowered count_: 10 20 1 2 leaves 10, as 1 <= 2.
      return push(values_[values_[count_ + 2] <= values_[count_ + 3] ? count_ : count_ + 1]);
    case kRandom:
      // The ten bits taken give 1/1024 to 1, never 0. From the first seed, 1, they are 454, which
      // makes about 0.557.
      seed_ = seed_ * 1103515245 + 12345;
      return push(1 - (seed_ >> 16 & 1023) / 1024.0);
    case kIndex:
      return index();
    case kRoll:
      return roll();
    case kStore:
    case kLoad:
      return exchange_with_registry(code == kStore);
    default:
      return combine(code);
  }
}

// The values of the first master, then for each of them the differences to the other masters.
bool Type2Stack::blend() {
  if (count_ == 0) return false;
  const int64_t wanted = pop_whole();
  const GrowingArray<double, 16>& weights = registry_[0];
  const auto results = static_cast<size_t>(wanted);
  if (wanted < 1 || weights.empty() || results * weights.size() > count_) return false;
  // For two results and three masters the block is two base values and four deltas, the first two
  // of them for the first result. With weights 0.5 0.3 0.2, base 100 and deltas 10 20 make 107.
  double* base = values_ + count_ - results * weights.size();
  const double* delta = base + results;
  for (size_t i = 0; i < results; ++i) {
    for (size_t master = 1; master < weights.size(); ++master) {
      base[i] += weights[master] * *delta++;
    }
  }
  count_ = static_cast<size_t>(base + results - values_);
  return true;
}

}  // namespace rip
