// What a plug-in's description of a device says: resolutions, and how it takes its media.
#pragma once

#include <cstdint>

#include "host/plugins/plugin.h"

namespace rip {

inline bool DeviceMakesFiles(const DeviceConfig& config) {
  return (config.flags & kDeviceFeedBits) == kDeviceMakesFiles;
}

// In dots an inch, where the device counts thousandths too.
double DeviceResolution(const DeviceConfig& config, int32_t value);
inline double DeviceResolutionX(const DeviceConfig& config, int index) {
  return DeviceResolution(config, config.x_resolutions[index]);
}
inline double DeviceResolutionY(const DeviceConfig& config, int index) {
  return DeviceResolution(config, config.y_resolutions[index]);
}
bool DeviceAcceptsResolution(const DeviceConfig& config, double x, double y);

// Drops from the lists what makes no sense, and completes the flags. False when no resolution is
// left, or the one in `current` is not among them.
bool ValidateDeviceResolutions(DeviceConfig& config, PluginCapabilities* current);

// What can be set about the place of a page on the media.
enum MediaPlacement : unsigned {
  kHasWidth = 1,
  kHasLength = 2,
  kMediaWidthApplies = 4,
  kMediaWidthEditable = 8,
  kMediaLengthApplies = 16,
  kMediaLengthEditable = 32,
  kSideMarginComputed = 64,
  kEndMarginComputed = 128,
  kCentresOnWidth = 0x100,
  kCentresOnLength = 0x200,
};
unsigned device_media_placement_flags(const DeviceConfig& config);

}  // namespace rip
