// The record of services, and the names that all of calibration goes by.
#include "calibration/services.h"

namespace rip {
namespace {

constexpr std::string_view kShownPress = "Printing Press", kShownCurves = "Tone Curves";

}  // namespace

CalibrationServices calibration_services;

std::string_view CalibrationDeviceDisplayName(std::string_view device) {
  if (device == kPressDevice) return kShownPress;
  return device == kCurvesDevice ? kShownCurves : device;
}

std::string_view CalibrationDeviceOfDisplayName(std::string_view shown) {
  if (shown == kShownPress) return kPressDevice;
  return shown == kShownCurves ? kCurvesDevice : shown;
}

const char* device_space_name(int channels) {
  if (channels == 4) return "DeviceCMYK";
  return channels == 3 ? "DeviceRGB" : "DeviceGray";
}

}  // namespace rip
