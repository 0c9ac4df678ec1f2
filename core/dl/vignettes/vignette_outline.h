// The area of a blend as a whole: trapping takes it for one shape, and recombination knows a blend
// again by it on a plate that has cut it into other steps.
#pragma once

#include <span>

#include "core/dl/vignettes/vignette_colors.h"
#include "core/dl/vignettes/vignette_object.h"
#include "core/dl/vignettes/vignette_shapes.h"

namespace rip {

// The members have their descriptions. False after an error.
[[nodiscard]] bool vignette_make_outlines(const ShapeRun& shapes,
                                          std::span<const vignette_candidate> members,
                                          PaperEnd paper, const shape_tolerances& tolerances,
                                          vignette_outlines& outlines);

// In the page's pool, and the caller's to free. False after VMerror.
[[nodiscard]] bool vignette_outline_shape(const ShapeRun& shapes,
                                          std::span<const vignette_candidate> members,
                                          vignette_area& outline);

dl_shape_description vignette_describe_member(const vignette_shape& shape,
                                              const shape_tolerances& tolerances);

}  // namespace rip
