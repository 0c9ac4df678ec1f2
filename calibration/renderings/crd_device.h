// The devices through which PostScript gets rendering dictionaries made.
#pragma once

#include "core/devices/device.h"

namespace rip {

// Its file is the dictionary for its parameters, made as it is read.
extern device_type crd_device_type;

// Its file is a string with the name of a kept dictionary: the one for the reproduction criterion
// on top of the operand stack. It has no parameters, for which a job might lack the password.
extern device_type kept_crd_device_type;

}  // namespace rip
