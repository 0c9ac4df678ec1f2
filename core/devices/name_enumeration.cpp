// Running a procedure once for each of a list of names.
#include "core/devices/name_enumeration.h"

#include <cstring>

#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"

namespace rip {

bool HeldOperands::take(int count) {
  base_ = temporary_stack.count();
  // Pushed from the deepest up, so the order stays the same. The operands are popped only when all
  // are copied, and `count_` tells the destructor how many to drop after a failure halfway.
  for (int n = count - 1; n >= 0; --n) {
    if (!push_object(operand(n), temporary_stack)) return false;
    ++count_;
  }
  pop_operands(count);
  return true;
}

HeldOperands::~HeldOperands() {
  pop_objects(count_, temporary_stack);
}

ps_object HeldOperands::operator[](int n) const {
  // With `base_` 10 and `count_` 3, place 0 is index 12 and place 2 is index 10.
  return temporary_stack.base[base_ + count_ - 1 - n];
}

bool run_for_names(const std::vector<std::string>& names, const ps_object& scratch,
                   const ps_object& procedure, bool* exited) {
  for (auto name = names.rbegin(); name != names.rend(); ++name) {
    if (name->size() > scratch.length) return raise_error(PsError::limitcheck);
    std::memcpy(scratch.string, name->data(), name->size());
    if (!push_operand(substring(scratch, 0, name->size())) || !push_execution(procedure)) {
      return false;
    }
    bool left = false;
    if (run_interpreter(1, &left)) continue;
    // `left` is true after `exit`, which makes the result true; after an error it is false.
    if (exited) *exited = left;
    return left;
  }
  return true;
}

}  // namespace rip
