// Rendering a primitive. The program has painted the object itself, so all that goes out is its
// traps, and a smaller outline in its place when it is really choked.
#pragma once

#include "plugins/trapper/primitives/prim.h"

namespace rip::plugin::trapper {

// A group's members in painting order. What is not renderable is passed over.
void VeRenderPrim(VePrim& prim, const VeView& view);

// The fill that replaces a flat-coloured object, if it needs one.
void renderInterior(VePrim& prim, const VeView& view);

// Fails with the device's error word, and clears it, if it is set.
void veCheckDevice(GPS_device& device);

}  // namespace rip::plugin::trapper
