// Numbers as programs write them.
#pragma once

#include <string_view>

#include "core/interp/object.h"

namespace rip {

enum class NumberText {
  name,  // not a number, so the token is a name
  number,
  out_of_range,
};

// Reads a whole token: integers, reals, and radix numbers such as 16#FF.
NumberText read_number(std::string_view text, ps_object& number);

}  // namespace rip
