// Bringing the sum of four inks down to what the paper takes.
#pragma once

#include "plugins/crdmaker/colour.h"

namespace rip::plugin::crdmaker {

constexpr double kNoInkLimit = 4;

// Gray gives way to black, `k_factor` of it for each unit of the three; then colour goes, and black
// last.
Inks crd_ink_limit(Inks inks, double limit, double k_factor);

}  // namespace rip::plugin::crdmaker
