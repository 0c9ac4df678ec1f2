// The device types that make PostScript of printer languages, to be used as decode filters. They
// only take their language apart; what its commands mean is up to a procedure set.
#pragma once

#include "core/devices/device.h"

namespace rip {

extern device_type hpgl_device_type;  // 1000: for TsnHPGL
extern device_type escp_device_type;  // 1001: for TsnEPSON
extern device_type pcl_device_type;   // 1002: for TsnPCL

}  // namespace rip
