// What the plug-in tells the program of the printer. Each answers false for a block that is too
// old.
#pragma once

#include "host/plugins/plugin.h"

namespace rip::plugin::jetprint {

constexpr const char* kProductName = "Pardell Printer";

bool describe_device(const DescribeDeviceBlock& block);
bool describe_colour_mode(RasterFormatBlock& block);

}  // namespace rip::plugin::jetprint
