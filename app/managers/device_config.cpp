// What a plug-in's description of a device says.
#include "app/managers/device_config.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "framework/integers.h"

namespace rip {
namespace {

constexpr int32_t kMostResolutions = 32;

bool counts_thousandths(const DeviceConfig& config) {
  return config.device_class == 3 || config.device_class == 4 || config.device_class == 6;
}

bool list_accepts(std::span<const int32_t> list, int64_t value) {
  for (size_t i = 0; i < list.size(); ++i) {
    const int64_t entry = list[i];
    if (entry == 0 || entry == value) return true;
    if (entry > 0 || ++i == list.size()) continue;
    if (value >= -entry && value <= std::abs(int64_t{list[i]})) return true;
  }
  return false;
}

bool lists_accept(const DeviceConfig& config, int64_t x, int64_t y) {
  return list_accepts({config.x_resolutions, size_t(config.x_count)}, x) &&
         list_accepts({config.y_resolutions, size_t(config.y_count)}, y);
}

// What `beside` has for each entry moves with it.
void compact(int32_t* list, int32_t& count, PluginCapabilities* beside) {
  int32_t kept = 0;
  auto keep = [&](int32_t index, int32_t value) {
    if (beside) beside->x_values[kept] = beside->x_values[index];
    if (beside && beside->x_index == index) beside->x_index = kept;
    list[kept++] = value;
  };
  for (int32_t i = 0; i < count; ++i) {
    const int32_t entry = list[i];
    if (entry >= 0) {
      keep(i, entry);
    } else if (++i < count) {
      const auto end = bounded<int32_t>(std::abs(int64_t{list[i]}));
      if (-int64_t{entry} > end) continue;
      keep(i - 1, entry);
      keep(i, end);
    }
  }
  count = kept;
}

int32_t completed_flags(int32_t flags) {
  if (flags & (kDeviceWidthBits | kDeviceLengthBits)) {
    return flags | (flags & kDeviceWidthBits ? 0 : kDeviceWidth1) |
           (flags & kDeviceLengthBits ? 0 : kDeviceLength1);
  }
  switch (flags & kDeviceFeedBits) {
    case kDeviceIsPrinter:
      return flags | kDeviceHasNoCassettes | kDeviceWidth0 | kDeviceLength0;
    case kDeviceIsDrum:
      return flags | kDeviceIsXFed | kDeviceWidth0 | kDeviceLength0;
    case kDeviceMakesFiles:
      return flags | kDeviceHasNoCassettes | kDeviceWidth1 | kDeviceLength1;
    default:
      return flags | kDeviceWarnsOfMedia | kDeviceWidth1 | kDeviceLength1;
  }
}

}  // namespace

double DeviceResolution(const DeviceConfig& config, int32_t value) {
  return counts_thousandths(config) ? value / 1000.0 : value;
}

bool DeviceAcceptsResolution(const DeviceConfig& config, double x, double y) {
  auto listed = [&](double dpi) {
    return integer_from_double<int64_t>(counts_thousandths(config) ? std::round(dpi * 1000) : dpi);
  };
  return lists_accept(config, listed(x), listed(y));
}

bool ValidateDeviceResolutions(DeviceConfig& config, PluginCapabilities* current) {
  config.flags = completed_flags(config.flags);
  config.x_count = std::clamp(config.x_count, 0, kMostResolutions);
  config.y_count = std::clamp(config.y_count, 0, kMostResolutions);
  if (current && !lists_accept(config, current->x_resolution, current->y_resolution)) return false;
  compact(config.x_resolutions, config.x_count, current);
  compact(config.y_resolutions, config.y_count, nullptr);
  return config.x_count > 0 && config.y_count > 0;
}

unsigned device_media_placement_flags(const DeviceConfig& config) {
  unsigned flags = kMediaWidthApplies | kMediaLengthApplies | kMediaLengthEditable |
                   kCentresOnWidth | kCentresOnLength;
  if (!(config.flags & kDeviceFixesMediaWidth)) flags |= kMediaWidthEditable;
  const bool drum = config.flags & kDeviceIsXFed;
  if ((drum ? config.media_length : config.media_width) > 0)
    flags |= kHasWidth | kSideMarginComputed;
  if ((drum ? config.media_width : config.media_length) > 0)
    flags |= kHasLength | kEndMarginComputed;
  return flags;
}

}  // namespace rip
