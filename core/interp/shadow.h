// Substitutes that a program has put in the place of operators and of names defined later.
#pragma once

#include "core/interp/operators.h"

namespace rip {

// Programs are given those of `operator_table`, which substitutes change. These here stay, and are
// what native code runs by its number.
extern operator_entry built_in_operators[sys::kCount];
inline ps_object built_in_operator(int number) {
  ps_object object = ps_simple(kOperatorTag);
  object.op = &built_in_operators[number];
  return object;
}

// None are in place.
void shadows_init();
// Gives the boot files `seal`: any seal -. A procedure, or those in a dictionary, will run the
// built-in operators whatever is done with `shadowop`, and programs can't look into it.
[[nodiscard]] bool seal_init();

// Called before a shadowed name is defined: exchanges the value for its substitute, if it has one.
void shadow_substitute(name_record* name, ps_object& value);

}  // namespace rip
