// The dialog of one calibration set, and the small ones that it opens.
#pragma once

#include <optional>

#include "app/managers/windows/form.h"
#include "calibration/calibration_import.h"

namespace rip {

struct CalsetContext {
  std::string owner, space;
  CalsetEditMode mode;
  Names other_names;  // of the group's sets
  Names spot_colors;
};
// True when it was confirmed; only then has the set changed.
bool EditCalibrationSet(calset& set, const CalsetContext& context);

// The conditions that a set is meant for. `warn` is called when one of their values changes.
void bind_calset_criteria(Form& form, calset& set, const std::string& owner,
                          const std::function<void()>& warn);

std::string shown_channel(const CalsetChannel& channel);
// The row of the entry that was chosen.
std::optional<int> RunSelectionDialog(const char* title, const char* label, const Names& entries);
bool RunImportMappingDialog(std::vector<ChannelMapping>& mappings, const calset& set,
                            size_t first_shown);

}  // namespace rip
