// Real chokes. An image cannot be painted as a stroke, so when it spreads into a flat object above
// it, the object is made smaller; the trap then prints the object's inks over what has come to
// show.
#pragma once

#include "plugins/trapper/primitives/prim_path.h"

namespace rip::plugin::trapper {

// Whether an image or gradient that it overlaps spreads into it, or into something above it.
bool vePrimIsRealChoked(VePrim& prim, VeVp& viewport);

// What is left of it, on the page. The path is null when nothing had to be cut after all.
VeOutline veGetPrimPathMinusRealChokeSpreads(VePrim& prim, const VeView& view);
// The same without what is cut for its own traps. These must not show under a later object's edge
// where the image does, as those of a shadow would in the lettering above it.
VeOutline veGetPrimPathMinusLaterChokes(VePrim& prim, VeVp& viewport);

}  // namespace rip::plugin::trapper
