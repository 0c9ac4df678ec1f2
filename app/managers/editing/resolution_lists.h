// The resolutions of a device as they are offered to the operator, in dots an inch.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "app/managers/device_config.h"

namespace rip {

struct ResolutionEntry {
  bool is_any() const { return high == 0; }
  bool is_discrete() const { return low == high && !is_any(); }
  bool takes(float dpi) const { return is_any() || (dpi >= low && dpi <= high); }

  int index;  // in the device's list, and so in a style's rulings
  float low, high;
};
using ResolutionList = std::vector<ResolutionEntry>;

ResolutionList VerticalResolutions(const DeviceConfig& config);
// Of a device that has its resolutions in pairs, only those that go with the vertical one.
ResolutionList HorizontalResolutions(const DeviceConfig& config, float vertical);

// A resolution is horizontal, then vertical. Nothing when the device does not offer it.
std::optional<int> ResolutionIndex(const DeviceConfig& config,
                                   std::span<const float, 2> resolution);
// One that is not offered becomes the lowest that is.
void FitResolution(const DeviceConfig& config, std::span<float, 2> resolution);
// After the vertical one has changed, which the other follows where the device offers it.
void PairHorizontalResolution(const DeviceConfig& config, std::span<float, 2> resolution);

}  // namespace rip
