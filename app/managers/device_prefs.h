// What the operator has last chosen for a device, which new page setups and styles start from.
#pragma once

#include <list>
#include <span>
#include <vector>

#include "framework/config/config_resources.h"

namespace rip {

struct DeviceUserPrefs {
  int32_t cassette = -1;
  int32_t exposure = 0;
  float x_resolution = 72, y_resolution = 72;
  int32_t film_saving = 0, time_saving = 0;
  int32_t style = -1;
  ConfigName calibration_group = kNoName, calibration_set = kNoName, tone_curves = kNoName;
  ConfigName intended_group = kNoName, intended_dot_gain = kNoName;
  ConfigName actual_group = kNoName, actual_dot_gain = kNoName;
  ConfigName device;
  ConfigName screen_name = "Euclidean";
  // For each of the device's resolutions: a ruling, and how far below and above it others count.
  float lpi[32] = {}, lpi_below[32] = {}, lpi_above[32] = {};
  ConfigName color_setup = kNoName;
  std::vector<uint32_t> plugin_values;

  bool changed = false;  // since it was loaded; not stored
};
extern const FwCfgRecordDescriptor kDeviceUserPrefsRecord;

// A device without a file gets one. "Press" and "Curves" count as devices. Both give the device the
// record's values of its plug-in.
DeviceUserPrefs LoadDeviceUserPrefs(std::string_view device);
bool SaveDeviceUserPrefs(const DeviceUserPrefs& prefs);
void DeleteDeviceUserPrefsFile(std::string_view device);
bool DeleteAllDeviceUserPrefs();

// The records that a dialog has had in its hands.
using DeviceUserPrefsList = std::list<DeviceUserPrefs>;
DeviceUserPrefs& GetDeviceUserPrefs(std::string_view device, DeviceUserPrefsList& list);
bool SaveDeviceUserPrefsList(DeviceUserPrefsList& list);  // those that have changed

// Says so once for each device.
void NotifyDeviceSettingsRepaired(std::string_view device);

}  // namespace rip
