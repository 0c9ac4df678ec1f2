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

}  // namespace rip
