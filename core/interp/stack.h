// The four stacks: chains of segments of 512 objects, each with a limit that raises its own error.
//
// Operators test the count first, read their operands in place and pop last, so that a failed
// operator leaves what it was given.
#pragma once

#include "core/interp/object.h"

namespace rip {

struct stack_segment {
  stack_segment* previous;
  ps_object objects[512];
};

struct ps_stack {
  static constexpr int kSegment = 512;

  int top = -1;  // index of the top object; counts all segments
  stack_segment* segment = nullptr;

  int count() const { return top + 1; }
};

extern ps_stack operand_stack;
extern ps_stack execution_stack;
extern ps_stack dictionary_stack;
extern ps_stack temporary_stack;  // keeps objects across nested interpreter runs

void stacks_init();

// False after raising the stack's overflow error; the stack is then as it was.
[[nodiscard]] bool push_object_slow(const ps_object& object, ps_stack& stack);
[[nodiscard]] inline bool push_object(const ps_object& object, ps_stack& stack) {
  int slot = (stack.top + 1) & (ps_stack::kSegment - 1);
  if (slot == 0) return push_object_slow(object, stack);  // the first slot of a segment
  stack.segment->objects[slot] = object;
  ++stack.top;
  return true;
}

// Callers have tested the count.
void pop_objects_slow(int n, ps_stack& stack);
inline void pop_objects(int n, ps_stack& stack) {
  if (n <= (stack.top & (ps_stack::kSegment - 1))) {
    stack.top -= n;
  } else {
    pop_objects_slow(n, stack);
  }
}
inline void pop_object(ps_stack& stack) {
  pop_objects(1, stack);
}

// The object n places below the top.
ps_object* stack_index_slow(int n, const ps_stack& stack);
inline ps_object* stack_index(int n, const ps_stack& stack) {
  int slot = (stack.top & (ps_stack::kSegment - 1)) - n;
  return slot >= 0 ? &stack.segment->objects[slot] : stack_index_slow(n, stack);
}

// What nearly every operator does: the operand stack under short names.
inline ps_object& operand(int n) {
  return *stack_index(n, operand_stack);
}
inline int operand_count() {
  return operand_stack.top + 1;
}
inline void pop_operands(int n) {
  pop_objects(n, operand_stack);
}
[[nodiscard]] inline bool push_operand(const ps_object& object) {
  return push_object(object, operand_stack);
}
[[nodiscard]] inline bool push_integer(int32_t value) {
  return push_operand(ps_integer(value));
}
[[nodiscard]] inline bool push_real(double value) {
  return push_operand(ps_real(value));
}
[[nodiscard]] inline bool push_boolean(bool value) {
  return push_operand(ps_boolean(value));
}

}  // namespace rip
