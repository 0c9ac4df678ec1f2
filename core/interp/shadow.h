// Substitutes that a program has put in the place of operators and of names defined later.
#pragma once

#include "core/interp/names.h"

namespace rip {

// None are in place.
void shadows_init();

// Called before a shadowed name is defined: exchanges the value for its substitute, if it has one.
void shadow_substitute(name_record* name, ps_object& value);

}  // namespace rip
