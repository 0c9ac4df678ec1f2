// Small lettering that comes as outlines, as designers send it and warped artwork has to be. It
// would lose its colour to whole traps.
#pragma once

#include "plugins/trapper/primitives/viewport.h"

namespace rip::plugin::trapper {

// Whether it is such a letter, or a line of them in one shape.
bool veIsSmallOutlinedText(VePrim& prim, VeVp& viewport);

}  // namespace rip::plugin::trapper
