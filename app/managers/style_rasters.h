// What a separation style's pages must be for its device: their colours, and the rasters in which
// those leave.
#pragma once

#include <string>
#include <string_view>

namespace rip {

// PostScript for a dictionary of page device keys; empty when the device or the style is gone. The
// value of CustomConversions is a text, since it may be a plug-in's.
std::string StyleRasters(std::string_view device, int32_t style);

}  // namespace rip
