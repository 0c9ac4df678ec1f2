// The device through which PostScript installs profiles. Its parameters say what to make; reading
// it makes that of the file on top of the operand stack, and gives PostScript that loads what was
// made for the job and leaves "results success".
#pragma once

#include "core/devices/device.h"

namespace rip {

extern device_type icc_device_type;  // 1003

struct IccInstallRequest;
// The parameters of the device of that name; null unless it is of this type.
IccInstallRequest* icc_device_request(std::string_view name);

}  // namespace rip
