// The record of the Print Target dialog.
#include "app/managers/editing/print_targets.h"

#include "app/managers/colorant_selection.h"
#include "app/managers/output_devices.h"
#include "app/managers/separations_manager.h"

namespace rip {
namespace {

// Works out which targets a page setup can print, and keeps the operator's last choices in a
// configuration record. The key table ties the fields of PrintTarget to their names in the file,
// and loading and saving share it.
constexpr const char* kFile = "ConfigDIR/PrintTarget";
constexpr ConfigKey kKeys[] = {
    RIP_KEY(PrintTarget, colorants, "/Colorants"),
    RIP_KEY(PrintTarget, start, "/StartVal", 0, INT32_MAX),
    RIP_KEY(PrintTarget, step, "/StepVal", 0, INT32_MAX),
    RIP_KEY(PrintTarget, end, "/EndVal", 0, INT32_MAX),
};

}  // namespace

constinit const FwCfgRecordDescriptor kPrintTargetRecord = {"PrintTarget", kKeys};

unsigned GetPrintTargetFlags(const PageSetup& setup) {
  // Depends on the device alone, so it is returned even when the style can't be loaded.
  unsigned flags = DeviceHasExposure(setup.device) ? unsigned{kCanSweep} : 0;
  const std::optional<SeparationStyle> style = LoadSeparationStyle(setup.device, setup.style);
  if (!style) return flags;
  if (setup.calibration_set != kNoName) flags |= kIsCalibrated;
  if (style->spot_colors > 0) flags |= kHasSpots;
  // These kinds leave before the press flags, so a stored press dot gain has no effect on them.
  if (style->summary.kind == kMonochrome || style->summary.kind == kComposite) return flags;
  return flags | kHasPress | (setup.actual_dot_gain != kNoName ? unsigned{kPressIsCalibrated} : 0);
}

PrintTarget LoadPrintTarget() {
  PrintTarget target;
  const bool is_read = ReadConfigRecord(kFile, kPrintTargetRecord, &target) == FwCfgResult::ok;
  // Anything a failed read has put in `target` is dropped for the defaults.
  return is_read ? target : PrintTarget();
}

void SavePrintTarget(const PrintTarget& target) {
  // Failure is reported here, and the caller isn't told.
  if (WriteConfigRecord(kFile, kPrintTargetRecord, &target) == FwCfgResult::ok) return;
  ReportToMonitorAndAlert("Failed to save the Print Target Configuration file\n");
}

}  // namespace rip
