// Storing many objects into an array: global VM never refers to local VM, what is overwritten can
// be restored, and each element carries the save level at which it was written.
#pragma once

#include <cstddef>

#include "core/interp/object.h"

namespace rip {

// Overwrites elements of an array in VM; `from` may overlap them.
[[nodiscard]] bool overwrite_elements(const ps_object& array, size_t first, const ps_object* from,
                                      size_t count);

// A new array or packed array in the current VM.
[[nodiscard]] bool array_of(const ps_object* from, size_t count, uint8_t tag, ps_object& array);

}  // namespace rip
