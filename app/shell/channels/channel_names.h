// A channel is read through the device %ip:NAME%. One that a job has mounted under another name is
// called by that name in parentheses.
#pragma once

#include <string>
#include <string_view>

#include "framework/config/config_fields.h"

namespace rip {

inline bool IsReservedChannelName(std::string_view name) {
  return is_reserved_name(name);
}
bool HasNoInputPluginPrefix(std::string_view device);

// Both are empty where the name would not fit its field. The device has its percent signs.
std::string ChannelDisplayName(std::string_view device);
std::string ChannelDeviceName(std::string_view name);

}  // namespace rip
