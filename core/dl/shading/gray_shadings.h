// Telling a gray shading by its colours.
//
// On a page that is a plate by the job's own word, all that is gray is in the ink of that plate.
// Programs write gray blends in RGB, too, and only the colours themselves tell.
#pragma once

#include "core/dl/shading/shading_dict.h"
#include "core/dl/shading/shading_params.h"

namespace rip {

// `grays` answers whether it is one, on such a page. Its colour space has been set. False after an
// error.
[[nodiscard]] bool shading_find_grays(shading_keys& keys, const shading_params& params,
                                      bool& grays);

}  // namespace rip
