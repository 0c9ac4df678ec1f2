// The spot functions and halftones that have names: $printerdict /switchscreens.
#pragma once

#include <string>
#include <string_view>

#include "core/interp/object.h"

namespace rip {

// A null object when there is none.
ps_object switchscreens_lookup(std::string_view name);

// The name under which a procedure that does the same stands there, or null.
name_record* find_spot_function_by_name(const ps_object& procedure);
// Its place among the built-in shapes, from 1; 0 when it is none of them.
int find_spot_function_by_number(const ps_object& procedure);

// The name that the system parameters put in place of every job's spot function; empty for none.
std::string override_spot_function();

// Without the wrappers {first exec second exec} of which one part is empty.
ps_object spot_procedure_unwrap(ps_object procedure);
// Whether it can be looked through: procedures may hold each other many times over, or themselves.
bool spot_procedure_is_small(const ps_object& procedure);
// Has `newsf` name a small procedure; the name stays empty when it declines. False after its error.
[[nodiscard]] bool spot_function_register(const ps_object& procedure, std::string& name);

// What the operator knows a spot function by: its entry in SpotFunctionNames, or its name.
std::string spot_function_display_name(std::string_view name);

}  // namespace rip
