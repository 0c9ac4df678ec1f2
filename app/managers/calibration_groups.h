// The calibration sets of each owner and colour space, in named groups of one file each. An owner
// is a device, "Press" or "Curves".
//
// An edit changes only working copies, and leaves a marker for a group that is to go. Committing
// brings that into the files that jobs read, a group at a time; what a kill leaves undone can be
// committed or discarded at the next start.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "calibration/calset.h"

namespace rip {

constexpr const char* kDefaultGroup = "Default";
constexpr const char* kStandardCurvesGroup = "(Standard Curves)";

using CalibrationGroup = std::vector<calset>;

struct CalibrationPlace {
  std::string owner, space;
  std::string group = kDefaultGroup;
};

enum class CalibrationFolder { original, modified, deleted };
std::string FormatCalibrationGroupPath(CalibrationFolder folder, const CalibrationPlace& place);

// Nothing for a file that is not there, and after a report for one that can't be read.
std::optional<CalibrationGroup> LoadCalibrationGroup(const CalibrationPlace& place,
                                                     bool prefer_working_copy);
bool SaveCalibrationGroup(const CalibrationGroup& sets, const CalibrationPlace& place, bool commit);
// Asks where page setups use it. It goes at the commit.
bool DeleteCalibrationGroup(const CalibrationPlace& place);

// As jobs find them. "(None)" is always there.
bool CalibrationGroupExists(std::string_view owner, std::string_view space, std::string_view group);
bool CalibrationSetInGroup(std::string_view owner, std::string_view space, std::string_view group,
                           std::string_view set);

std::vector<std::string> CalibrationOwners();
std::vector<std::string> CalibrationColorSpaces(std::string_view owner);
// As the edit has them; "Default" is among them even before it is written.
std::vector<std::string> CalibrationGroupNames(std::string_view owner, std::string_view space);

// ---------------------------------------------------------------- the edit as a whole

int CountPendingCalibrationGroups();
void CommitCalibrationGroups();
void DiscardCalibrationGroups();
// Before an edit: asks what is to become of one that was never finished.
void SettlePendingCalibrationGroups();
void ClearCalibrationFolders();

// ---------------------------------------------------------------- sets

bool CalibrationScreeningApplies(std::string_view owner, std::string_view space);
// For the conditions that the owner was last set to. It has no name, profile or curves yet.
calset NewCalibrationSet(std::string_view owner, std::string_view space);
// Adds it under a name that no other has.
void CopyCalibrationSet(CalibrationGroup& sets, calset original);
// Negative, and the same for the same contents; 0 for a profile that can't be read.
int32_t ProfileFingerprint(std::string_view owner, std::string_view space,
                           std::string_view profile);

// A set for each profile but "Linear"; made anew when the profiles have changed.
void UpdateStandardCalibrationCurves(std::string_view owner, std::string_view space);
void UpdatePressStandardCurves();

}  // namespace rip
