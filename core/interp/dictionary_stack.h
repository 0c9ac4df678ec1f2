// The dictionary stack. A dictionary counts how often it stands there, which is what makes the
// definitions that names remember usable.
#pragma once

#include "core/interp/dict.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {

[[nodiscard]] bool dictstack_push(const ps_object& dict);
void dictstack_pop();

// Those at the bottom that a program can't take off.
inline int permanent_dictionaries() {
  return vm->language_level == 1 ? 2 : 3;
}

inline const ps_object& current_dictionary() {
  return dictionary_stack.next[-1];
}

// The topmost dictionary that defines the name, and its value there; null when none does. No access
// check, no error.
inline const ps_object* dict_stack_where(const ps_object& name) {
  for (int i = 0; i < dictionary_stack.count(); ++i) {
    if (dict_lookup(*stack_index(i, dictionary_stack), name))
      return stack_index(i, dictionary_stack);
  }
  return nullptr;
}
inline const ps_object* dict_stack_lookup(const ps_object& name) {
  const ps_object* dict = dict_stack_where(name);
  return dict ? dict_lookup(*dict, name) : nullptr;
}

// Takes off what a procedure has left above these counts.
inline void clear_stacks_to(int operands, int dictionaries) {
  while (dictionary_stack.count() > dictionaries) dictstack_pop();
  if (operand_count() > operands) pop_operands(operand_count() - operands);
}

}  // namespace rip
