// What a shading dictionary says. Values are copied, since procedures run while it is painted.
#pragma once

#include <span>

#include "core/interp/object.h"

namespace rip {

// Null objects where the dictionary has nothing, or its type asks for nothing.
struct shading_keys {
  int32_t type;
  ps_object color_space, box, background, anti_alias;
  ps_object function, domain, matrix, coords, extend;
  ps_object data_source, decode;
  ps_object vertices_per_row, flag_bits, coordinate_bits, component_bits;
};

inline bool is_given(const ps_object& value) {
  return !value.is(PsType::null);
}

// Checks the keys and their types.
[[nodiscard]] bool shading_read_dict(const ps_object& dict, shading_keys& keys);

// An array of just so many numbers. They stay as they are when it is not given.
[[nodiscard]] bool shading_read_numbers(const ps_object& array, std::span<double> numbers);

}  // namespace rip
