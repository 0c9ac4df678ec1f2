// The device behind %hostserver%, type 1010. A file's name on it is the reference of a host
// server's File, and after a '/' anything that operators may know it by.
#pragma once

#include "core/devices/device.h"

namespace rip {

extern device_type remote_stream_device;

}  // namespace rip
