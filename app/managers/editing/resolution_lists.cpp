// Reads a device's lists of resolutions.
#include "app/managers/editing/resolution_lists.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace rip {
namespace {

// Turns a device's configured values into entries that are one resolution, a range or any, and
// finds, repairs or pairs a resolution by them. The lists are built anew on each call. Where
// resolutions come in pairs, the vertical one is settled first, because it narrows the horizontal
// list.
ResolutionList entries_of(const DeviceConfig& config, const int32_t* values, int count) {
  auto dpi = [&](int index) { return float(std::abs(DeviceResolution(config, values[index]))); };
  ResolutionList list;
  for (int i = 0; i < count; ++i) {
    const int first = i;
    // A negative value opens a range that the next one closes, so the two make one entry under the
    // first one's index. A negative value in last place stands alone.
    if (values[i] < 0 && i + 1 < count) ++i;
    list.push_back({first, dpi(first), dpi(i)});
  }
  return list;
}

bool has_pairs(const DeviceConfig& config) {
  return (config.device_class == 5 || config.device_class == 6) && config.x_count == config.y_count;
}

// A value that is listed counts before a range that has it too.
const ResolutionEntry* entry_for(const ResolutionList& list, float dpi) {
  const ResolutionEntry* found = nullptr;
  for (const ResolutionEntry& entry : list) {
    if (entry.takes(dpi) && entry.is_discrete()) return &entry;
    if (entry.takes(dpi) && !found) found = &entry;
  }
  return found;
}

float lowest(const ResolutionList& list, float otherwise) {
  // False sorts before true, so a discrete entry beats a range and any comes last: 300 wins over a
  // range from 100.
  auto rank = [](const ResolutionEntry& one) {
    return std::tuple(!one.is_discrete(), one.is_any(), one.low);
  };
  auto best = std::ranges::min_element(list, {}, rank);
  return best == list.end() || best->is_any() ? otherwise : best->low;
}

}  // namespace

ResolutionList VerticalResolutions(const DeviceConfig& config) {
  return entries_of(config, config.y_resolutions, config.y_count);
}

ResolutionList HorizontalResolutions(const DeviceConfig& config, float vertical) {
  ResolutionList all = entries_of(config, config.x_resolutions, config.x_count), paired;
  if (!has_pairs(config)) return all;
  for (const ResolutionEntry& down : VerticalResolutions(config)) {
    // Matched by index, not by position, since a range takes up two places in the device's list.
    auto across = std::ranges::find(all, down.index, &ResolutionEntry::index);
    if (down.takes(vertical) && across != all.end()) paired.push_back(*across);
  }
  return paired.empty() ? all : paired;
}

std::optional<int> ResolutionIndex(const DeviceConfig& config,
                                   std::span<const float, 2> resolution) {
  const ResolutionList horizontal = HorizontalResolutions(config, resolution[1]);
  const ResolutionList vertical = VerticalResolutions(config);
  const ResolutionEntry* across = entry_for(horizontal, resolution[0]);
  const ResolutionEntry* down = entry_for(vertical, resolution[1]);
  if (!across || !down) return {};
  // Two pairs can share a vertical value: of 300 by 600 at 0 and 600 by 600 at 1, a request for
  // 600 by 600 finds 0 in the vertical list but 1 in the horizontal one.
  return has_pairs(config) && !across->is_any() ? across->index : down->index;
}

void FitResolution(const DeviceConfig& config, std::span<float, 2> resolution) {
  if (ResolutionIndex(config, resolution)) return;
  resolution[1] = lowest(VerticalResolutions(config), resolution[1]);
  resolution[0] = lowest(HorizontalResolutions(config, resolution[1]), resolution[0]);
}

void PairHorizontalResolution(const DeviceConfig& config, std::span<float, 2> resolution) {
  const ResolutionList offered = HorizontalResolutions(config, resolution[1]);
  // The vertical value itself is looked up among the horizontal ones.
  if (entry_for(offered, resolution[1])) {
    resolution[0] = resolution[1];
  } else if (!entry_for(offered, resolution[0]) && !offered.empty()) {
    resolution[0] = offered[0].low;
  }
}

}  // namespace rip
