// Smooth shadings, as shfill and shading patterns paint them.
#pragma once

#include "core/interp/object.h"

namespace rip {

struct shading_request {
  bool pattern = false;     // its Background is painted, and its data can be read again
  int32_t separation = -1;  // to be recorded for this colorant; else recombination is asked
};

// In the current graphics state, which stays as it is.
[[nodiscard]] bool shading_paint(const ps_object& dict, shading_request request = {});

// Whether it has the keys of its type; raises the error otherwise.
[[nodiscard]] bool shading_dict_check(const ps_object& dict);

}  // namespace rip
