// Small lettering that comes as outlines, as designers send it and warped artwork has to be. It
// would lose its colour to whole traps.
#pragma once

#include "plugins/trapper/primitives/prim.h"

namespace rip::plugin::trapper {

// Whether it is such a letter, or a part of one, or a line of them in one shape.
bool veIsSmallOutlinedText(VePrim& prim);

}  // namespace rip::plugin::trapper
