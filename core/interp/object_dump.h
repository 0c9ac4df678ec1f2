// Objects and the execution stack as text for whoever has to find out why the interpreter stopped.
#pragma once

#include <string>

#include "core/interp/object.h"

namespace rip {

// Ends with a space. On the execution stack some objects mean something else than elsewhere.
std::string object_dump(const ps_object& object, bool on_execution_stack = false);

// One numbered line for each entry, the top first.
std::string execution_stack_dump();

}  // namespace rip
