// The four stacks: each one run of objects that never moves, with a limit that raises its own
// error.
//
// Operators test the count first, read their operands in place and pop last, so that a failed
// operator leaves what it was given.
#pragma once

#include <bit>
#include <cstring>

#include "core/interp/object.h"

namespace rip {

struct ps_stack {
  static constexpr int kSegment = 512;  // the limit is tested, and memory taken, in these steps
  // Below the bottom lie objects that are of no operand's type, so that an operator may look at its
  // operands first and count them only when they don't suit it.
  static constexpr int kGuards = 8;

  ps_object* base = nullptr;
  ps_object* next = nullptr;  // where the next push goes
  ps_object* end = nullptr;   // how far pushes may go without asking

  int count() const { return static_cast<int>(next - base); }
};

extern ps_stack operand_stack;
extern ps_stack execution_stack;
extern ps_stack dictionary_stack;
extern ps_stack temporary_stack;  // keeps objects across nested interpreter runs

[[nodiscard]] bool stacks_init();
void stacks_shutdown();
// After a change of the user parameters that limit the stacks.
void stacks_limits_changed();

// False after raising the stack's overflow error; the stack is then as it was.
[[nodiscard]] bool push_object_slow(const ps_object& object, ps_stack& stack);
[[nodiscard]] inline bool push_object(const ps_object& object, ps_stack& stack) {
  if (stack.next == stack.end) return push_object_slow(object, stack);
  *stack.next++ = object;
  return true;
}

inline bool has_room(const ps_stack& stack) {
  return stack.next != stack.end;
}

// Callers have tested the count.
inline void pop_objects(int n, ps_stack& stack) {
  stack.next -= n;
}
inline void pop_object(ps_stack& stack) {
  --stack.next;
}

// The object n places below the top.
inline ps_object* stack_index(int n, const ps_stack& stack) {
  return stack.next - 1 - n;
}

// Objects are copied whole. A processor can't hand such a copy what was just written in parts, and
// waits for a dozen cycles; so the busiest operators write their results in one go.
inline void store_whole(ps_object& place, PsType type, int32_t value) {
  static_assert(std::endian::native == std::endian::little);
  using Words = int32_t __attribute__((vector_size(sizeof(ps_object))));
  const Words words = {ps_tag(type), 0, value, 0};
  std::memcpy(&place, &words, sizeof words);
}

// What nearly every operator does: the operand stack under short names.
inline ps_object& operand(int n) {
  return operand_stack.next[-1 - n];
}
inline int operand_count() {
  return operand_stack.count();
}
// The same question as a count, but cheaper: operators on the hot path ask it first.
inline bool has_operands(int n) {
  auto bytes = reinterpret_cast<uintptr_t>(operand_stack.next) -
               reinterpret_cast<uintptr_t>(operand_stack.base);
  return bytes >= static_cast<uintptr_t>(n) * sizeof(ps_object);
}
inline void pop_operands(int n) {
  operand_stack.next -= n;
}
[[nodiscard]] inline bool push_operand(const ps_object& object) {
  return push_object(object, operand_stack);
}
[[nodiscard]] inline bool push_integer(int32_t value) {
  if (operand_stack.next == operand_stack.end) return push_operand(ps_integer(value));
  store_whole(*operand_stack.next++, PsType::integer, value);
  return true;
}
[[nodiscard]] inline bool push_real(double value) {
  return push_operand(ps_real(value));
}
[[nodiscard]] inline bool push_boolean(bool value) {
  return push_operand(ps_boolean(value));
}

// How many objects lie above the topmost mark; -1 when there is none.
int operands_above_mark();

}  // namespace rip
