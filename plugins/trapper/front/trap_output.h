// The device through which traps go back to the program: it replays paths through the callbacks.
#pragma once

#include "plugins/trapper/graphics/device.h"

namespace rip::plugin::trapper {

// It frees itself, and all fonts, when it is closed.
GPS_device& trapout_create(const GPS_bounds& bounds);

}  // namespace rip::plugin::trapper
