// Numbers packed into strings, as binary tokens and user paths carry them.
#pragma once

#include <span>

#include "core/interp/object.h"
#include "memory/mm.h"

namespace rip {

// The first byte says how many bits the count has.
constexpr uint8_t kNumbersShortCount = 149;  // 16
constexpr uint8_t kNumbersLongCount = 150;   // 32

// Of a string or a long string.
std::span<const uint8_t> string_bytes(const ps_object& string);

struct number_list {
  PoolArray<double> values;
  size_t count = 0;
};
// typecheck when the string isn't one, or its count is no multiple of `group`.
[[nodiscard]] bool read_number_string(const ps_object& string, size_t group, number_list& numbers);

}  // namespace rip
