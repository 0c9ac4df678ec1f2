// Numbers packed into strings, as binary tokens and user paths carry them.
#pragma once

#include "core/interp/object.h"
#include "memory/mm.h"

namespace rip {

struct number_list {
  PoolArray<double> values;
  size_t count = 0;
};
// typecheck when the string isn't one, or its count is no multiple of `group`.
[[nodiscard]] bool read_number_string(const ps_object& string, size_t group, number_list& numbers);

}  // namespace rip
