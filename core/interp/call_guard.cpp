// Keeping the operands of an operator while a procedure runs.
#include "core/interp/call_guard.h"

#include <algorithm>

#include "core/interp/errors.h"

namespace rip {
namespace {

// An object's save level changes when it comes back from an array, as after every caught error.
bool same_operand(const ps_object& a, const ps_object& b) {
  return a.tag == b.tag && (a.is_number() || (a.length == b.length && a.bits == b.bits));
}

}  // namespace

CallGuard::CallGuard(int arguments)
    : mode_(vm->global),
      floor_(vm->save_level),
      count_(std::max(operand_count() - arguments, 0)),
      kept_(std::min(count_, kMost)) {
  std::copy_n(operand_stack.base + count_ - kept_, kept_, objects_);
}

bool CallGuard::put_back() {
  ps_object* place = operand_stack.base + count_ - kept_;
  if (operand_count() >= count_ && std::equal(place, place + kept_, objects_, same_operand)) {
    return true;
  }
  // Those further down were the job's own, and only their number matters.
  while (operand_stack.next < place) *operand_stack.next++ = ps_null();
  std::copy_n(objects_, kept_, place);
  operand_stack.next = std::max(operand_stack.next, place + kept_);
  stacks_limits_changed();
  return false;
}

// A run that is unwinding has its own say about what lies on top. An overflow has emptied the
// stack: filled up again, it would have no room for what `stopped` answers.
bool CallGuard::leave(bool done, int results) {
  const PsError error = pending_error;
  if (!done && error == PsError::unwinding && operand_count() == 0) return false;
  const bool intact = put_back();
  if (done && intact && operand_count() >= count_ + results) return true;
  if (done || error != PsError::unwinding) pop_operands(operand_count() - count_);
  return done ? raise_error(PsError::stackunderflow) : false;
}

bool call_guarded(const ps_object& object, int arguments, int results) {
  CallGuard guard(arguments);
  return guard.leave(execute_object(object, true), results);
}

bool call_for_result(const ps_object& object, std::span<const ps_object> operands,
                     ps_object& result) {
  CallGuard guard;
  const bool pushed = std::ranges::all_of(operands, push_operand);
  if (!guard.leave(pushed && execute_object(object, true), 1)) return false;
  result = operand(0);
  pop_operands(operand_count() - guard.count());
  return true;
}

}  // namespace rip
