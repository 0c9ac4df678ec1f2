// How page setups follow what they name.
#include "app/managers/page_setup_rules.h"

#include <algorithm>
#include <functional>

#include "app/managers/calibration_groups.h"
#include "app/managers/device_prefs.h"
#include "app/managers/editing/same_record.h"
#include "app/managers/needs.h"
#include "app/managers/output_devices.h"
#include "app/shell/output/current_device.h"
#include "calibration/services.h"

namespace rip {
namespace {

using Entries = std::vector<PageSetupEntry*>;

Entries users_of(const Thing& thing) {
  Entries found;
  for (PageSetupEntry& entry : page_setup_manager.entries) {
    // Of a file that can't be read nothing is known.
    if (RevalidatePageSetup(entry) <= 0) continue;
    if (std::ranges::count(NeedsOf(entry.setup), thing) > 0) found.push_back(&entry);
  }
  return found;
}

// True when that has made it usable, or taken that away.
bool SetPageSetupState(PageSetupEntry& entry, int32_t state) {
  const bool was_usable = entry.usable();
  entry.state = state;
  return entry.usable() != was_usable;
}

void reenable(PageSetupEntry& entry, ConfigState state) {
  if (SetPageSetupState(entry, state) && entry.usable()) {
    ReportPageSetupState(kToMonitor, entry, "reenabling %t%s");
  }
}

void change_all(const Entries& entries, const std::function<void(PageSetup&)>& change) {
  bool all = true;
  for (PageSetupEntry* entry : entries) {
    PageSetup setup = entry->setup;
    change(setup);
    all &= SavePageSetup(*entry, setup) == kConfigValid;
    entry->state = kConfigUnverified;
  }
  if (!all) alert("Failed to save all of Page Setup Manager state");
}

// ---------------------------------------------------------------- devices

void OnDeviceAdded(std::string_view device) {
  for (PageSetupEntry* entry : users_of({Thing::device, device})) {
    const ConfigState state = CheckPageSetup(entry->setup);
    if (state != kUnknownSeparationStyle)
      reenable(*entry, state == kConfigValid ? kConfigUnverified : state);
  }
}

void OnDeviceDeleted(std::string_view device) {
  if (device == GetCurrentDeviceName() || device == GetMenuDeviceName())
    SelectMenuDevice(kPreviewDevice);
  for (PageSetupEntry* entry : users_of({Thing::device, device})) {
    entry->state = kUnknownDevice;
    ReportPageSetupState(kToMonitor, *entry, "so deleting %t%s");
    DeletePageSetup(entry->name);
  }
  if (page_setup_manager.entries.empty()) CreateDefaultPageSetup();
  if (!SavePageSetupManager()) alert("Failed to save all of Page Setup Manager state");
  DeleteDeviceUserPrefsFile(device);
}

}  // namespace

void ConnectPageSetupRules() {
  FcEventConnect(&page_setup_manager, &device_list_events, is_event<DeviceListEvent>,
                 [](void*, const void*, const FcEvent& event, void*) {
                   const auto& change = static_cast<const DeviceListEvent&>(event);
                   change.added ? OnDeviceAdded(change.device) : OnDeviceDeleted(change.device);
                 });
}

void OnCalibrationGroupDeleted(std::string_view device, std::string_view space,
                               std::string_view group) {
  for (PageSetupEntry* entry : users_of({Thing::calibration_group, group, device, space})) {
    if (entry->usable() && SetPageSetupState(*entry, kUnknownCalibrationGroup)) {
      ReportPageSetupState(kToMonitor, *entry, "so disabling %t%s");
    }
  }
}

void OnCalibrationGroupCreated(std::string_view owner, std::string_view space,
                               std::string_view group) {
  for (PageSetupEntry& entry : page_setup_manager.entries) {
    const PageSetup& setup = entry.setup;
    const bool owns = setup.device == owner || owner == kPressDevice || owner == kCurvesDevice;
    if (entry.state != kUnknownCalibrationGroup || !owns || setup.calibration_group != group ||
        CalibrationColorSpace(setup) != space) {
      continue;
    }
    reenable(entry, DeviceRecordExists(setup.device) ? kConfigUnverified : kUnknownDevice);
  }
}

void OnCalibrationsRenamed(const CalibrationPlace& place,
                           const std::map<std::string, std::string>& names) {
  Entries users;
  for (const auto& [name, successor] : names) {
    for (PageSetupEntry* entry :
         users_of({Thing::calibration, name, place.owner, place.space, place.group})) {
      if (!std::ranges::count(users, entry)) users.push_back(entry);
    }
  }
  auto follow = [&](ConfigName& curve) {
    const auto found = names.find(curve.text());
    if (found != names.end()) curve = found->second;
  };
  auto follow_press = [&](ConfigName& group, ConfigName& curve) {
    if (group != place.group) return;
    follow(curve);
    if (curve == kNoName) group = kNoName;
  };
  auto follow_all = [&](auto& record) {
    if (place.owner == kPressDevice) {
      follow_press(record.intended_group, record.intended_dot_gain);
      follow_press(record.actual_group, record.actual_dot_gain);
    } else if (place.owner == kCurvesDevice) {
      follow(record.tone_curves);
    } else if (record.calibration_group == place.group) {
      follow(record.calibration_set);
    }
  };
  change_all(users, follow_all);
  // New page setups begin with what was chosen last.
  const bool is_for_all = place.owner == kPressDevice || place.owner == kCurvesDevice;
  for (const std::string& device : DeviceNames()) {
    if (!is_for_all && device != place.owner) continue;
    DeviceUserPrefs prefs = LoadDeviceUserPrefs(device);
    const DeviceUserPrefs before = prefs;
    follow_all(prefs);
    if (!IsSameRecord(kDeviceUserPrefsRecord, &before, &prefs)) SaveDeviceUserPrefs(prefs);
  }
}

void OnColorSetupDeleted(std::string_view device, std::string_view space, std::string_view name) {
  change_all(users_of({Thing::color_setup, name, device, space}),
             [](PageSetup& setup) { setup.color_setup = kNoName; });
}

}  // namespace rip
