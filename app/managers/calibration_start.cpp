// The shell's side of calibration's services.
#include "app/managers/calibration_start.h"

#include "app/managers/calibration_groups.h"
#include "app/managers/colorant_selection.h"
#include "app/managers/output_devices.h"
#include "app/managers/page_setup.h"
#include "app/shell/product.h"
#include "calibration/icc/icc_device.h"
#include "calibration/renderings/crd_device.h"
#include "calibration/services.h"
#include "core/devices/activation.h"

namespace rip {
namespace {

// Gives calibration the calls by which it reaches the monitor, the operator, the devices and the
// calibration groups, and registers its device types. After that StartCalibration brings the
// standard curves of "Press" up to date. Colorant names come from the selection of the device
// asked for; an empty device name stands for the preview device, and a device without a selection
// has none.
std::vector<std::string> colorant_names(std::string_view device, std::string_view space) {
  const auto selection = ColorantSelectionForDevice(device.empty() ? kPreviewDevice : device);
  return selection ? selection->colorant_names(space) : std::vector<std::string>();
}

}  // namespace

void StartCalibration() {
  calibration_services = {.monitor = gui_monitor_puts,
                          .alert = alert_text,
                          .confirm = confirm,
                          .device_exists = DeviceRecordExists,
                          .device_has_space =
                              [](std::string_view device, std::string_view space) {
                                // The empty name is ruled out first, because colorant_names would
                                // answer it with the colorants of the preview device.
                                return !device.empty() && !colorant_names(device, space).empty();
                              },
                          .colorant_names = colorant_names,
                          .profile_installed = UpdateStandardCalibrationCurves,
                          .oem_number = get_oem_number,
                          .poll = [] { DvOftenActivateSafe(); }};
  // Both checks look at committed files, so an edit in progress doesn't change their answers.
  calibration_checks = {CalibrationGroupExists, CalibrationSetInGroup};
  register_device_type(&icc_device_type);
  register_device_type(&crd_device_type);
  register_device_type(&kept_crd_device_type);
  // Comes after the tables and device types, so these are in place when making the curves calls
  // into calibration.
  UpdatePressStandardCurves();
}

}  // namespace rip
