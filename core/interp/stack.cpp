// Growing the stacks: address space for the largest is reserved at start-up, so that operators may
// hold pointers into a stack while they push.
#include "core/interp/stack.h"

#include <algorithm>

#include "core/interp/errors.h"
#include "core/interp/vm.h"
#include "platform/address_space.h"

namespace rip {

// Keeps four stacks of interpreter objects, each in an address range of its own, and takes memory
// only as they fill. An ordinary push just compares with the stack's end; there push_object_slow
// checks the limit, commits another segment and moves the end on. stacks_init must have succeeded
// before any push, and stacks_shutdown gives the ranges back.
ps_stack operand_stack;
ps_stack execution_stack;
ps_stack dictionary_stack;
ps_stack temporary_stack;

namespace {

constexpr int kMostObjects = 1 << 22;
constexpr size_t kReserved = kMostObjects * sizeof(ps_object);  // the guards are among them
constexpr size_t kStep = 128 * 1024;                            // memory is taken in these steps

// A stack's place in this list is also its place in `committed`, which counts bytes, guards
// included.
ps_stack* const all_stacks[] = {&operand_stack, &execution_stack, &dictionary_stack,
                                &temporary_stack};
size_t committed[4];

int stack_number(const ps_stack& stack) {
  return static_cast<int>(std::find(all_stacks, all_stacks + 4, &stack) - all_stacks);
}

int stack_limit(const ps_stack& stack) {
  const user_params& params = vm->user;
  int32_t limit = &stack == &operand_stack     ? params.MaxOpStack
                  : &stack == &execution_stack ? params.MaxExecStack
                                               : params.MaxDictStack;
  // A stack below its limit grows by a whole segment, and the guards need room too. Holding back
  // two segments keeps that inside the reserved range: at most 4193279 + 512 + 8 objects of
  // 4194304.
  return std::clamp(limit, ps_stack::kSegment, kMostObjects - 2 * ps_stack::kSegment);
}

void* memory_of(const ps_stack& stack) {
  return stack.base - ps_stack::kGuards;
}

bool commit_objects(int number, int count) {
  size_t bytes = static_cast<size_t>(count + ps_stack::kGuards) * sizeof(ps_object);
  while (committed[number] < bytes) {
    char* memory = static_cast<char*>(memory_of(*all_stacks[number]));
    if (platform::commit_pages(memory + committed[number], kStep) != platform::Error{})
      return false;
    committed[number] += kStep;
  }
  return true;
}

PsError overflow_error(const ps_stack& stack) {
  if (&stack == &operand_stack) return PsError::stackoverflow;
  if (&stack == &execution_stack) return PsError::execstackoverflow;
  return PsError::dictstackoverflow;
}

}  // namespace

bool stacks_init() {
  for (int i = 0; i < 4; ++i) {
    void* memory = nullptr;
    if (platform::reserve_address_space(kReserved, memory) != platform::Error{}) return false;
    ps_stack& stack = *all_stacks[i];
    // Set before anything is committed: commit_objects finds the memory through base, and
    // stacks_shutdown releases only stacks that have one.
    stack.base = stack.next = static_cast<ps_object*>(memory) + ps_stack::kGuards;
    committed[i] = 0;
    if (!commit_objects(i, ps_stack::kSegment)) return false;
    stack.end = stack.base + ps_stack::kSegment;
  }
  return true;
}

void stacks_shutdown() {
  for (ps_stack* stack : all_stacks) {
    if (stack->base) platform::release_address_space(memory_of(*stack), kReserved);
    *stack = ps_stack{};
  }
}

void stacks_limits_changed() {
  for (ps_stack* stack : all_stacks) {
    // Pulls the end back to the first segment boundary at or above the count, so that a lowered
    // limit is noticed there: 1024 for 600 objects, 512 for none.
    int segments = std::max(1, (stack->count() + ps_stack::kSegment - 1) / ps_stack::kSegment);
    stack->end = stack->base + segments * ps_stack::kSegment;
  }
}

bool push_object_slow(const ps_object& object, ps_stack& stack) {
  ps_object copy = object;  // may lie on this very stack, which an overflow clears
  int count = stack.count();
  // Tested only at the end of a segment, so a stack may pass its limit a little: with a limit of
  // 1000, the push at 512 objects moves the end to 1024, and only the push there fails.
  if (count >= stack_limit(stack) ||
      !commit_objects(stack_number(stack), count + ps_stack::kSegment)) {
    return raise_error(overflow_error(stack));
  }
  stack.end = stack.next + ps_stack::kSegment;
  *stack.next++ = copy;
  return true;
}

}  // namespace rip
