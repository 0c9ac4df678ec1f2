// The device that makes flats, mounted as "flatout". A job describes one in the parameter Flat,
// then opens and closes a file on the device; ErrorString says what has gone wrong.
#pragma once

#include "core/devices/device.h"

namespace rip {

extern device_type flat_device_type;  // 1004

}  // namespace rip
