// What calibration asks of the program around it. Start-up fills the record; where a function is
// empty nobody is told, questions get a yes, and there are no devices.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "framework/format.h"

namespace rip {

// Two owners of profiles and sets that are no output devices.
constexpr const char* kPressDevice = "Press";
constexpr const char* kCurvesDevice = "Curves";

struct CalibrationServices {
  // These get messages that are still to be translated.
  std::function<void(std::string_view text)> monitor, alert;
  std::function<bool(std::string_view question)> confirm;

  std::function<bool(std::string_view device)> device_exists;
  std::function<bool(std::string_view device, std::string_view space)> device_has_space;
  // An empty device stands for the press and the tone curves.
  std::function<std::vector<std::string>(std::string_view device, std::string_view space)>
      colorant_names;
  std::function<void(std::string_view device, std::string_view space)> profile_installed;
  std::function<int32_t()> oem_number;
  std::function<void()> poll;  // from long loops
};
extern CalibrationServices calibration_services;

template <typename... Arguments>
void calibration_report(std::string_view format, const Arguments&... arguments) {
  if (!calibration_services.monitor) return;
  calibration_services.monitor(FwFormat(FormatMode::translate, format, arguments...));
}

// Always false, so that a refusal is one statement.
template <typename... Arguments>
bool calibration_refuse(std::string_view format, const Arguments&... arguments) {
  if (!calibration_services.alert) return false;
  calibration_services.alert(FwFormat(FormatMode::translate, format, arguments...));
  return false;
}

template <typename... Arguments>
bool calibration_confirm(std::string_view format, const Arguments&... arguments) {
  return !calibration_services.confirm ||
         calibration_services.confirm(FwFormat(FormatMode::translate, format, arguments...));
}

inline bool is_pseudo_device(std::string_view device) {
  return device == kPressDevice || device == kCurvesDevice;
}
// "Printing Press" and "Tone Curves" for those two, and the way back.
std::string_view CalibrationDeviceDisplayName(std::string_view device);
std::string_view CalibrationDeviceOfDisplayName(std::string_view shown);

// "DeviceRGB" for 3, "DeviceCMYK" for 4, else "DeviceGray".
const char* device_space_name(int channels);

}  // namespace rip
