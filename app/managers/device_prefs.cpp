// What the operator has last chosen for a device.
#include "app/managers/device_prefs.h"

#include <algorithm>
#include <utility>

#include "app/managers/cassettes.h"
#include "app/managers/output_devices.h"
#include "app/managers/plugin_values.h"
#include "app/shell/alerts.h"
#include "app/shell/shutdown.h"
#include "framework/dv_files.h"
#include "framework/ps_path.h"
#include "platform/files.h"

namespace rip {
namespace {

constexpr const char* kFolder = "Config/Devices/DevPrefs/";

using Prefs = DeviceUserPrefs;

FwCfgResult read_plugin_values(const FwCfgNode& members, void* data) {
  Prefs& prefs = *static_cast<Prefs*>(data);
  const OutputDeviceRecord* device = find_device_record(prefs.device);
  if (!device) return FwCfgResult::ok;
  prefs.plugin_values = device->type->defaults.values;
  if (ReadPluginValues(members, kPluginRecord, device->keys(), prefs.plugin_values) !=
      FwCfgResult::ok) {
    NotifyDeviceSettingsRepaired(prefs.device);
  }
  return FwCfgResult::ok;
}

void write_plugin_values(FwCfgNode& members, const void* data) {
  const Prefs& prefs = *static_cast<const Prefs*>(data);
  const OutputDeviceRecord* device = find_device_record(prefs.device);
  if (!device || prefs.plugin_values.size() != device->values.size()) return;
  WritePluginValues(members, kPluginRecord, device->keys(), prefs.plugin_values);
}

constexpr ConfigKey kPrefsKeys[] = {
    RIP_KEY(Prefs, cassette, "/CurrentCassette"),
    RIP_KEY(Prefs, exposure, "/Exposure"),
    RIP_KEY(Prefs, x_resolution, "/XResolution"),
    RIP_KEY(Prefs, y_resolution, "/YResolution"),
    RIP_KEY(Prefs, film_saving, "/FilmSaving"),
    RIP_KEY(Prefs, time_saving, "/TimeSaving"),
    RIP_KEY(Prefs, style, "/CSS"),
    RIP_KEY(Prefs, calibration_group, "/CalibrationGroup"),
    RIP_KEY(Prefs, calibration_set, "/CalibrationSet"),
    RIP_KEY(Prefs, tone_curves, "/ToneCurves"),
    RIP_KEY(Prefs, intended_group, "/IntendedGroup"),
    RIP_KEY(Prefs, intended_dot_gain, "/IntendedDotGain"),
    RIP_KEY(Prefs, actual_group, "/ActualGroup"),
    RIP_KEY(Prefs, actual_dot_gain, "/ActualDotGain"),
    RIP_KEY(Prefs, device, "/Device"),
    RIP_KEY(Prefs, screen_name, "/ScreenName"),
    RIP_KEY(Prefs, lpi, "/LPIArray"),
    RIP_KEY(Prefs, lpi_below, "/LPIRange1"),
    RIP_KEY(Prefs, lpi_above, "/LPIRange2"),
    RIP_KEY(Prefs, color_setup, "/TCMSSetup"),
};
constexpr FwCfgSubRecord kPrefsRecords[] = {
    {.read = read_plugin_values, .write = write_plugin_values}};

std::string DeviceUserPrefsPath(std::string_view device) {
  return std::string("%os%") + kFolder + FwPsPathEscaped(device);
}

void ApplyDeviceUserPrefsConfig(const Prefs& prefs) {
  OutputDeviceRecord* device = find_device_record(prefs.device);
  if (!device || device->values.size() != prefs.plugin_values.size()) return;
  std::ranges::copy(prefs.plugin_values, device->values.begin());
}

Prefs default_prefs(std::string_view name) {
  constexpr float kPressRuling = 100, kRange = 0.2f;
  Prefs prefs;
  prefs.device = name;
  std::ranges::fill(prefs.lpi, kPressRuling);
  if (name != "Press" && name != "Curves") {
    const OutputDeviceRecord* device = find_device_record(name);
    if (!device) fatal_exit("Failed to find device %s", name);
    const PluginCapabilities& now = device->capabilities();
    prefs.cassette = now.cassette == -1 ? -1 : 0;
    prefs.exposure = now.exposure;
    prefs.x_resolution = static_cast<float>(DeviceResolution(device->config(), now.x_resolution));
    prefs.y_resolution = static_cast<float>(DeviceResolution(device->config(), now.y_resolution));
    std::ranges::transform(now.x_values, prefs.lpi,
                           [](int32_t value) { return float(value * 1e-5); });
    prefs.plugin_values = device->type->defaults.values;
  }
  std::ranges::transform(prefs.lpi, prefs.lpi_below, [](float lpi) { return -kRange * lpi; });
  std::ranges::transform(prefs.lpi, prefs.lpi_above, [](float lpi) { return kRange * lpi; });
  return prefs;
}

}  // namespace

constinit const FwCfgRecordDescriptor kDeviceUserPrefsRecord = {"DeviceUserPrefs", kPrefsKeys,
                                                                kPrefsRecords};

DeviceUserPrefs LoadDeviceUserPrefs(std::string_view device) {
  const std::string path = DeviceUserPrefsPath(device);
  Prefs prefs;
  if (ReadConfigRecord(path, kDeviceUserPrefsRecord, &prefs) == FwCfgResult::ok &&
      prefs.device == device) {
    ApplyDeviceUserPrefsConfig(prefs);
    if (IsMissingCassette(prefs.cassette)) prefs.cassette = 0;
    return prefs;
  }
  KeepBadConfigFile(path);
  prefs = default_prefs(device);
  SaveDeviceUserPrefs(prefs);
  return prefs;
}

bool SaveDeviceUserPrefs(const DeviceUserPrefs& prefs) {
  if (WriteConfigRecord(DeviceUserPrefsPath(prefs.device), kDeviceUserPrefsRecord, &prefs) !=
      FwCfgResult::ok) {
    gui_monitor_puts("Error while saving Device User Preferences\n");
    return false;
  }
  ApplyDeviceUserPrefsConfig(prefs);
  return true;
}

void DeleteDeviceUserPrefsFile(std::string_view device) {
  static_cast<void>(platform::delete_file(FindConfigFile(DeviceUserPrefsPath(device))));
}

bool DeleteAllDeviceUserPrefs() {
  return DeleteDvFolderFiles(kFolder);
}

DeviceUserPrefs& GetDeviceUserPrefs(std::string_view device, DeviceUserPrefsList& list) {
  auto found = std::ranges::find_if(list, [&](const Prefs& one) { return one.device == device; });
  return found != list.end() ? *found : list.emplace_back(LoadDeviceUserPrefs(device));
}

bool SaveDeviceUserPrefsList(DeviceUserPrefsList& list) {
  for (Prefs& prefs : list) prefs.changed = prefs.changed && !SaveDeviceUserPrefs(prefs);
  return std::ranges::none_of(list, &Prefs::changed);
}

void NotifyDeviceSettingsRepaired(std::string_view name) {
  OutputDeviceRecord* device = find_device_record(name);
  if (!device || std::exchange(device->repair_noticed, true)) return;
  alert("Settings for device \"%s\" have been repaired.", name);
}

}  // namespace rip
