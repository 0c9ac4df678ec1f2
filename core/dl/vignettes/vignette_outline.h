// The area of a blend as a whole: trapping takes it for one shape, and recombination knows a blend
// again by it on a plate that has cut it into other steps.
#pragma once

#include <span>

#include "core/dl/shape_description.h"
#include "core/dl/vignettes/vignette_object.h"
#include "core/dl/vignettes/vignette_shapes.h"

namespace rip {

// Descriptions that are not `known` don't apply.
struct vignette_outlines {
  dl_shape_description outline_first;   // of all members
  dl_shape_description outline_second;  // of those on a frame
  dl_shape_description outline_ring;    // midway through a first ring, whose sides may be trapped
  // Of all with one shape more, at the end where that would be paper: programs leave it out on the
  // plates where it has no ink.
  dl_shape_description extension;
  ps_point centre_step = {};  // of shapes that move
};

enum class PaperEnd { none, start, end };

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
