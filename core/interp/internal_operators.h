// Operators for the system's own procedures, which find them in internaldict.
#pragma once

#include <string_view>

#include "core/interp/operators.h"

namespace rip {

[[nodiscard]] bool internal_operator_define(std::string_view name, operator_entry& entry);

template <bool (*function)()>
[[nodiscard]] bool define_internal_operator(std::string_view name) {
  static operator_entry entry;
  entry = {function, nullptr};
  return internal_operator_define(name, entry);
}

}  // namespace rip
