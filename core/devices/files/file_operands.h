// The operands that file operators share, with the checks that a program must pass.
#pragma once

#include <span>

#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"

namespace rip {

// `n` operands whose top one is a file.
[[nodiscard]] bool file_operand(int n, ps_object*& file);
// One operand: a string that may be read.
[[nodiscard]] bool string_operand(ps_object*& string);

// The end of the data: an error when the last fill failed, else the file closes itself.
[[nodiscard]] bool finish_input(file_record* file);

}  // namespace rip
