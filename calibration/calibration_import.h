// Takes the measurements of a target from their file, for the set that is being edited.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "calibration/calset_editor.h"

namespace rip {

constexpr const char* kImportFile = "caldata/import";
constexpr const char* kNoChange = "(No Change)";

// One for each of the set's channels.
struct ChannelMapping {
  std::string channel;
  std::string colorant;              // at first the one of the same name, if there is one
  std::vector<std::string> choices;  // those that would do, and last kNoChange
};
// Lets the operator choose others; false when he cancels.
using MappingDialog = std::function<bool(std::vector<ChannelMapping>& mappings)>;

// For calset_import_readings. `file` lies in the data folder.
std::optional<std::vector<ImportedChannel>> ImportCalibrationData(
    const calset_open_set& open, std::string_view file = kImportFile,
    const MappingDialog& dialog = {});

}  // namespace rip
