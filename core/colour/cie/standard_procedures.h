// The sixteen procedures that CIE dictionaries have again and again, as built-in functions.
#pragma once

#include "core/interp/object.h"

namespace rip {

constexpr int kNoStandardProcedure = -1;
// Numbers 9 to 11 scale P, Q or R from the white of the source to that of the destination.
constexpr int kFirstWhiteScaling = 9;

// The number under which `switchcieprocs` of $printerdict has a procedure like this one.
int cie_builtin_procedure(const ps_object& procedure);

// Null for no number, and for those that take more than the value.
using cie_function = double (*)(double x);
cie_function cie_builtin_function(int number);

}  // namespace rip
