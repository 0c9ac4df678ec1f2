// What the operator has read on the patches of one channel, and what is wrong with it.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "calibration/calset_editor.h"

namespace rip {

constexpr size_t kMostPatches = 36;

struct PatchReading {
  std::string name;
  float level;
  std::optional<float> value;
};

// Those that give the channel's curve. Nothing after an alert.
std::optional<std::vector<PatchReading>> ChannelReadings(calset_open_set& open, size_t channel);
CurvePoints ReadingPoints(std::span<const PatchReading> readings);
int ReadingDecimals(ReadingRange range);

struct ReadingFault {
  std::string message;
  size_t patch;
};
// `relative`: each says how far its patch is from what it should be.
std::optional<ReadingFault> CheckReadings(std::span<const PatchReading> readings,
                                          ReadingRange range, bool relative, bool gaps_allowed);

// Those that move against the way from the first to the last.
std::vector<size_t> StrayReadings(std::span<const CurvePoint> readings, bool relative);
// Proposes others for those, and gives all to the set. False when it has not changed.
bool ApplyImportedReadings(calset_open_set& open, std::vector<ImportedChannel> channels);

}  // namespace rip
