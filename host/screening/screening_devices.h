// The two devices through which the program reaches a screening plug-in. Each can be mounted once,
// and only while such a plug-in is loaded.
#pragma once

#include "core/devices/device.h"

namespace rip {

// "screeningaccelerator": hands screens and bands to the plug-in, and gives bitmaps back.
extern device_type screening_accelerator_type;  // 20
// "screeningmanager": keeps the screens of pages that are screened when they are output.
extern device_type screening_manager_type;  // 24

// Mounts both, if there is a plug-in for them and they aren't yet.
void mount_screening_devices();

}  // namespace rip
