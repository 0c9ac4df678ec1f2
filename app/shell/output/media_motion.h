// Feeding and cutting a device's media, which is done with a blank page.
#pragma once

#include <string_view>

namespace rip {

// Both return when it is done; the length is inches.
bool FeedOrCutMedia(std::string_view device, double length, bool cut);
bool FeedOrCutCurrentDevice(bool cut, double length);

}  // namespace rip
