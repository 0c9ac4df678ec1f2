// How page setups follow what they name.
#include "app/managers/page_setup_rules.h"

#include <algorithm>
#include <functional>

#include "app/managers/calibration_groups.h"
#include "app/managers/device_prefs.h"
#include "app/managers/output_devices.h"
#include "app/managers/separations_manager.h"
#include "app/shell/media_saving/media_saving_start.h"
#include "app/shell/output/current_device.h"
#include "calibration/services.h"

namespace rip {
namespace {

using Entries = std::vector<PageSetupEntry*>;
using Test = std::function<bool(const PageSetup&)>;
enum class Which { valid, any };

Entries users(PageSetupManager& list, Which which, const Test& uses) {
  Entries found;
  for (PageSetupEntry& entry : list.entries) {
    // Of a file that can't be read nothing is known.
    const int32_t state = RevalidatePageSetup(entry);
    const bool counts = which == Which::any ? state > 0 : entry.usable();
    if (counts && uses(entry.setup)) found.push_back(&entry);
  }
  return found;
}

bool confirm_for(const Entries& entries, std::string_view question, std::string_view name) {
  std::string names;
  for (const PageSetupEntry* entry : entries) names += (names.empty() ? " " : ", ") + entry->name;
  const auto count = static_cast<int32_t>(entries.size());
  return count == 0 || confirmf(question, int32_t{count > 1}, name, count, names);
}

bool refuse_for(const Entries& entries, std::string_view reason) {
  if (!entries.empty()) beep_and_alert(message_text(reason, entries[0]->name));
  return entries.empty();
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

// ---------------------------------------------------------------- who uses what

Test on_device(std::string_view device) {
  return [=](const PageSetup& setup) { return setup.device == device; };
}

bool in_group(const PageSetup& setup, std::string_view space, std::string_view group) {
  return setup.calibration_group == group && CalibrationColorSpace(setup) == space;
}

Entries group_users(std::string_view device, std::string_view space, std::string_view group) {
  return users(page_setup_manager, Which::valid, [&](const PageSetup& setup) {
    return setup.device == device && in_group(setup, space, group);
  });
}

bool press_uses(const ConfigName& group, const ConfigName& curve, std::string_view name) {
  return group != kStandardCurvesGroup && curve == name;
}

Test uses_standard_curve(std::string_view owner, std::string_view space, std::string_view profile) {
  return [=](const PageSetup& setup) {
    auto is_it = [&](const ConfigName& group, const ConfigName& curve) {
      return group == kStandardCurvesGroup && curve == profile;
    };
    if (owner != kPressDevice) {
      return setup.device == owner && CalibrationColorSpace(setup) == space &&
             is_it(setup.calibration_group, setup.calibration_set);
    }
    const StyleSummary* style = FindSeparationStyle(setup.device, setup.style);
    return style && style->calibration_family == space &&
           (is_it(setup.intended_group, setup.intended_dot_gain) ||
            is_it(setup.actual_group, setup.actual_dot_gain));
  };
}

Test uses_calibration(std::string_view owner, std::string_view space, std::string_view name) {
  return [=](const PageSetup& setup) {
    if (owner == "Press") {
      const StyleSummary* style = FindSeparationStyle(setup.device, setup.style);
      return style && style->calibration_family == space &&
             (press_uses(setup.intended_group, setup.intended_dot_gain, name) ||
              press_uses(setup.actual_group, setup.actual_dot_gain, name));
    }
    if (CalibrationColorSpace(setup) != space) return false;
    return owner == "Curves" ? setup.tone_curves == name
                             : setup.device == owner && setup.calibration_set == name;
  };
}

Test uses_color_setup(std::string_view device, std::string_view space, std::string_view name) {
  return [=](const PageSetup& setup) {
    // Plates get their colour setups from the press.
    const bool of_press = setup.color_setup_device == "Press";
    if ((of_press ? device != "Press" : setup.device != device) || setup.color_setup != name)
      return false;
    const StyleSummary* style = FindSeparationStyle(setup.device, setup.style);
    return style && (style->family == space || style->calibration_family == space);
  };
}

// ---------------------------------------------------------------- devices

void OnDeviceAdded(std::string_view device) {
  for (PageSetupEntry* entry : users(page_setup_manager, Which::any, on_device(device))) {
    const ConfigState state = CheckPageSetup(entry->setup);
    if (state != kUnknownSeparationStyle)
      reenable(*entry, state == kConfigValid ? kConfigUnverified : state);
  }
}

void OnDeviceDeleted(std::string_view device) {
  if (device == GetCurrentDeviceName() || device == GetMenuDeviceName())
    SelectMenuDevice(kPreviewDevice);
  for (PageSetupEntry* entry : users(page_setup_manager, Which::any, on_device(device))) {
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

bool ConfirmDeviceDelete(std::string_view device, PageSetupManager& list) {
  const MediaSaving* saving = GetMediaSaving();
  if (saving && std::ranges::any_of(saving->flats(), [&](const OpenFlat& flat) {
        return flat.device_name == device;
      })) {
    beep_and_alert(message_text(
        "Can't delete device %s: pages on an open flat are for it. Output that flat first.",
        device));
    return false;
  }
  return confirm_for(
      users(list, Which::any, on_device(device)),
      "Delete device %s even though used by %d page %(setup%|setups%) (which will be deleted):%s ?",
      device);
}

bool ConfirmCalibrationGroupDelete(std::string_view device, std::string_view space,
                                   std::string_view group) {
  return confirm_for(group_users(device, space, group),
                     "Delete calibration group %s even though used by %d %(device%|devices%):%s ?",
                     group);
}

void OnCalibrationGroupDeleted(std::string_view device, std::string_view space,
                               std::string_view group) {
  for (PageSetupEntry* entry : group_users(device, space, group)) {
    if (SetPageSetupState(*entry, kUnknownCalibrationGroup)) {
      ReportPageSetupState(kToMonitor, *entry, "so disabling %t%s");
    }
  }
}

void OnCalibrationGroupCreated(std::string_view owner, std::string_view space,
                               std::string_view group) {
  for (PageSetupEntry& entry : page_setup_manager.entries) {
    const PageSetup& setup = entry.setup;
    const bool owns = setup.device == owner || owner == "Press" || owner == "Curves";
    if (entry.state != kUnknownCalibrationGroup || !owns || !in_group(setup, space, group))
      continue;
    reenable(entry, DeviceRecordExists(setup.device) ? kConfigUnverified : kUnknownDevice);
  }
}

bool ConfirmCalibrationDelete(std::string_view owner, std::string_view space, std::string_view name,
                              PageSetupManager& list) {
  return confirm_for(users(list, Which::valid, uses_calibration(owner, space, name)),
                     "Delete %s even though used by %d page %(setup%|setups%) (for which "
                     "calibration will be set to None):%s ?",
                     name);
}

void OnCalibrationDeleted(std::string_view owner, std::string_view space, std::string_view name) {
  auto forget_press = [&](ConfigName& group, ConfigName& curve) {
    if (press_uses(group, curve, name)) group = curve = kNoName;
  };
  // One that is read only now finds its set gone already.
  change_all(users(page_setup_manager, Which::any, uses_calibration(owner, space, name)),
             [&](PageSetup& setup) {
               if (owner == "Press") {
                 forget_press(setup.intended_group, setup.intended_dot_gain);
                 forget_press(setup.actual_group, setup.actual_dot_gain);
               } else {
                 (owner == "Curves" ? setup.tone_curves : setup.calibration_set) = kNoName;
               }
             });
}

bool ConfirmColorSetupDelete(std::string_view device, std::string_view space, std::string_view name,
                             PageSetupManager& list) {
  return confirm_for(users(list, Which::valid, uses_color_setup(device, space, name)),
                     "Delete color setup %s even though used by %d page %(setup%|setups%) (for "
                     "which color setup will be set to None):%s ?",
                     name);
}

void OnColorSetupDeleted(std::string_view device, std::string_view space, std::string_view name) {
  change_all(users(page_setup_manager, Which::any, uses_color_setup(device, space, name)),
             [](PageSetup& setup) { setup.color_setup = kNoName; });
}

std::optional<std::string> PageSetupWithStandardCurve(std::string_view owner,
                                                      std::string_view space,
                                                      std::string_view profile) {
  const Entries entries =
      users(page_setup_manager, Which::any, uses_standard_curve(owner, space, profile));
  return entries.empty() ? std::nullopt : std::optional(entries[0]->name);
}

bool CanDeleteCassette(int32_t number, PageSetupManager& list) {
  return refuse_for(users(list, Which::any, [&](auto& setup) { return setup.cassette == number; }),
                    "Can't delete cassette referred to in page setup \"%s\"");
}

bool CanDeleteSeparationsStyle(std::string_view device, int32_t id, PageSetupManager& list) {
  auto uses = [&](const PageSetup& setup) { return setup.device == device && setup.style == id; };
  return refuse_for(users(list, Which::any, uses),
                    "Can't delete Separations Style referred to in page setup \"%s\"");
}

bool CanChangeTrappingPrefs(std::string_view trap_type, std::string_view set, bool in_page_setup,
                            bool say_why) {
  if (in_page_setup && say_why) {
    beep_and_alert(message_text(
        "Deleting Trapping Preferences or changing the name of Trapping Preferences from within "
        "the "
        "page setup dialog is not supported.\nUse Output -> %(Seamfold%|Edgeward%) Manager to "
        "complete task.",
        int32_t{trap_type == "Edgeward"}));
  }
  if (in_page_setup) return false;
  const Entries entries = users(page_setup_manager, Which::valid, [&](const PageSetup& setup) {
    return setup.ucr_trap.trap_type == trap_type && setup.ucr_trap.trap_set == set;
  });
  if (!say_why) return entries.empty();
  return refuse_for(entries,
                    "Unable to delete Trapping Preferences or change Trapping Preferences name "
                    "because it is referred to in page setup \"%s\"");
}

}  // namespace rip
