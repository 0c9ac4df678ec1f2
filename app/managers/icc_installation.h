// The operator's installation of an ICC profile. It is read and chosen for at once, and converted
// when the interpreter is between two jobs.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "calibration/icc/icc_install.h"

namespace rip {

struct IccInstallation {
  const std::string& blurb() const { return import->summary; }
  const char* color_space() const;

  IccImport import;
  IccInstallRequest request;  // its device may be "Printing Press"
};

// With no use chosen yet. Nothing after an alert.
std::optional<IccInstallation> ReadIccProfile(const std::string& native_path);
// Those that can take it, as they are shown.
std::vector<std::string> IccInstallationDevices(const IccInstallation& installation);
// The profiles of the request's device, of which one becomes its base.
std::vector<std::string> ChooseLinearCalibration(IccInstallation& installation);
// Why it can't be installed as it is, or null.
const char* CheckIccInstallation(const IccInstallRequest& request);
// Whether another profile, installed or still waiting for that, has its name and one of its uses.
bool ReplacesIccProfile(const IccInstallRequest& request);

// False, after an alert, for one that does not pass that check.
bool QueueIccInstall(IccInstallation installation);
void RunPendingIccInstall();
// Told before and after, so that menus can be locked.
extern std::function<void(bool running)> on_icc_install;

}  // namespace rip
