// The names of channels and of their devices.
#include "app/shell/channels/channel_names.h"

namespace rip {
namespace {

// Converts names both ways: NAME belongs to %ip:NAME%, and (NAME) to %NAME%. Inside a device's
// name a backslash protects percent signs, slashes and backslashes.
constexpr std::string_view kPrefix = "ip:";
constexpr size_t kLongestDevice = 51;

std::string_view without_percent(std::string_view device) {
  // starts_with counts as 0 or 1, the number of characters to drop.
  return device.substr(device.starts_with('%'));
}

}  // namespace

bool HasNoInputPluginPrefix(std::string_view device) {
  return !without_percent(device).starts_with(kPrefix);
}

std::string ChannelDisplayName(std::string_view device) {
  const bool reserved = HasNoInputPluginPrefix(device);
  device = without_percent(device).substr(reserved ? 0 : kPrefix.size());
  std::string name;
  // Ends at the first percent sign without a backslash: %ip:a\%b% gives a%b.
  for (size_t i = 0; i < device.size() && device[i] != '%'; ++i) {
    if (device[i] == '\\' && i + 1 < device.size()) ++i;
    name += device[i];
  }
  if (reserved) name = "(" + name + ")";
  return name.size() < sizeof(ConfigName) ? name : "";
}

std::string ChannelDeviceName(std::string_view name) {
  std::string device = "%";
  if (IsReservedChannelName(name)) {
    name = name.substr(1, name.size() - 2);
  } else {
    device += kPrefix;
  }
  for (char c : name) {
    // Undone by ChannelDisplayName: (a/b) becomes %a\/b%, and that gives (a/b) again.
    if (c == '%' || c == '/' || c == '\\') device += '\\';
    device += c;
  }
  device += '%';
  return device.size() <= kLongestDevice ? device : "";
}

}  // namespace rip
