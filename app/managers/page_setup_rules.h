// Page setups follow what they name when that goes or comes back. Who needs what, and what may go
// at all, stands in needs.h.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace rip {

// From here on page setups follow the devices that come and go.
void ConnectPageSetupRules();

void OnCalibrationGroupDeleted(std::string_view device, std::string_view colour_space,
                               std::string_view group);
// An owner is a device, "Press" or "Curves".
void OnCalibrationGroupCreated(std::string_view owner, std::string_view colour_space,
                               std::string_view group);
struct CalibrationPlace;
// New names by old ones; "(None)" for a set that goes. Call it while the old ones are still there.
void OnCalibrationsRenamed(const CalibrationPlace& place,
                           const std::map<std::string, std::string>& names);
void OnColorSetupDeleted(std::string_view device, std::string_view colour_space,
                         std::string_view name);

}  // namespace rip
