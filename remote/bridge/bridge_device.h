// The device through which PostScript calls remote objects, type 1007. `setdevparams` describes a
// call, and the next `currentdevparams` makes it and answers with its outcome.
#pragma once

#include "core/devices/device.h"

namespace rip {

extern device_type corba_device;

}  // namespace rip
