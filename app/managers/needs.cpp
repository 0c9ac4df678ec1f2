// Who needs what.
#include "app/managers/needs.h"

#include <algorithm>
#include <map>
#include <optional>

#include "app/managers/calibration_groups.h"
#include "app/managers/cassettes.h"
#include "app/managers/color_setups.h"
#include "app/managers/output_devices.h"
#include "app/managers/page_setup_rules.h"
#include "app/managers/separations_manager.h"
#include "app/managers/trap_sets.h"
#include "app/shell/alerts.h"
#include "app/shell/monitor.h"
#include "calibration/services.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

constexpr const char* kLinear = "Linear";  // the profile that each device has from the start

std::vector<std::string> profile_owners() {
  std::vector<std::string> owners = DeviceNames();
  owners.insert(owners.begin(), kPressDevice);
  return owners;
}

template <typename Visit>
void for_each_color_setup(Visit visit) {
  for (const std::string& owner : profile_owners()) {
    for (const std::string& space : ColorSetupSpaces(owner)) {
      for (const ColorSetup& setup : LoadColorSetups(owner, space)) visit(owner, space, setup);
    }
  }
}

// Those of "(Standard Curves)" follow the profiles by themselves.
template <typename Visit>
void for_each_own_set(const ProfilePlace& place, Visit visit) {
  for (const std::string& group : CalibrationGroupNames(place.owner, place.space)) {
    if (group == kStandardCurvesGroup) continue;
    const auto sets = LoadCalibrationGroup({place.owner, place.space, group}, false);
    if (sets) std::ranges::for_each(*sets, visit);
  }
}

std::optional<std::string> color_setup_with(const std::string& profile) {
  const ConfigName as_link = kDeviceLinkMark + profile;
  auto is_it = [&](const ConfigName& named) { return named == profile || named == as_link.text(); };
  std::optional<std::string> found;
  for_each_color_setup([&](const std::string&, const std::string&, const ColorSetup& setup) {
    if (!found && (is_it(setup.cmyk_image) || is_it(setup.cmyk_other) || is_it(setup.rgb) ||
                   is_it(setup.profile) || is_it(setup.emulating))) {
      found = setup.name.text();
    }
  });
  return found;
}

std::optional<std::string> calibration_set_with(const std::string& profile,
                                                const ProfilePlace& place) {
  std::optional<std::string> found;
  for_each_own_set(place, [&](const calset& set) {
    if (!found && set.profile == profile) found = set.name.text();
  });
  return found;
}

// ---------------------------------------------------------------- the start

void report_loss(std::string_view user, std::string_view name, std::string_view thing,
                 std::string_view lost) {
  gui_monitor_printf("%t \"%s\" has lost its %t: there is no \"%s\".\n", user, name, thing, lost);
}

bool is_named(std::string_view name) {
  return !name.empty() && name != kNoName;
}

class PageSetupLosses {
 public:
  void report(const std::string& name, const PageSetup& setup) {
    auto need = [&](std::string_view thing, std::string_view needed, bool there) {
      if (!there) report_loss("Page setup", name, thing, needed);
    };
    const bool has_device = DeviceRecordExists(setup.device);
    need("device", setup.device, has_device);
    if (!has_device) return;
    const StyleSummary* style = FindSeparationStyle(setup.device, setup.style);
    need("separations style", std::to_string(setup.style), style);
    if (!style) return;
    auto need_set = [&](std::string_view thing, std::string_view owner, std::string_view space,
                        std::string_view group, std::string_view set) {
      need(thing, set, !is_named(set) || CalibrationSetInGroup(owner, space, group, set));
    };
    const std::string_view family = style->calibration_family;
    need_set("calibration set", setup.device, CalibrationColorSpace(setup), setup.calibration_group,
             setup.calibration_set);
    need_set("tone curves", kCurvesDevice, family, kDefaultGroup, setup.tone_curves);
    need_set("intended press", kPressDevice, family, setup.intended_group, setup.intended_dot_gain);
    need_set("actual press", kPressDevice, family, setup.actual_group, setup.actual_dot_gain);
    need("color setup", setup.color_setup, has_color_setup(setup, family));
    need("cassette", std::to_string(setup.cassette),
         setup.cassette <= 0 || !IsMissingCassette(setup.cassette));
    need("trapping preferences", setup.ucr_trap.trap_set, has_trap_set(setup.ucr_trap));
  }

 private:
  bool has_color_setup(const PageSetup& setup, std::string_view space) {
    if (!is_named(setup.color_setup)) return true;
    const ConfigName& owner =
        is_named(setup.color_setup_device) ? setup.color_setup_device : setup.device;
    const auto [list, is_new] = color_setups_.try_emplace({owner.text(), std::string(space)});
    if (is_new) list->second = LoadColorSetups(owner, space);
    return std::ranges::any_of(
        list->second, [&](const ColorSetup& one) { return one.name == setup.color_setup.text(); });
  }

  static bool has_trap_set(const UcrTrap& trap) {
    if (IsBuiltInTrapMethod(trap.trap_type) || !is_named(trap.trap_set)) return true;
    const std::optional<TrapSets> sets = LoadTrapSets(trap.trap_type);
    return !sets || sets->find(trap.trap_set);
  }

  std::map<std::pair<std::string, std::string>, std::vector<ColorSetup>> color_setups_;
};

bool has_profile(const std::string& owner, const std::string& space, std::string_view name) {
  return !is_named(name) || name == kLinear ||
         BootFsFileStatus(FormatProfilePath(space, owner, FwPsPathEscaped(name), false));
}

bool has_input(const std::string& owner, const std::string& word, std::string_view name) {
  if (!is_named(name)) return true;
  const std::string_view mark = kDeviceLinkMark;
  if (!name.starts_with(mark)) {
    return BootFsFileStatus("Interpret" + word + "/" + FwPsPathEscaped(name));
  }
  return BootFsFileStatus("DeviceLink" + word + "/" + FwPsPathEscaped(owner) + "/" +
                          FwPsPathEscaped(name.substr(mark.size())));
}

void report_losses_of(const std::string& owner, const std::string& space, const ColorSetup& setup) {
  auto need = [&](const ConfigName& profile, bool there) {
    if (!there) report_loss("Color setup", setup.name, "profile", profile);
  };
  need(setup.profile, has_profile(owner, space, setup.profile));
  need(setup.rgb, has_input(owner, "RGB", setup.rgb));
  need(setup.cmyk_image, has_input(owner, "CMYK", setup.cmyk_image));
  need(setup.cmyk_other, has_input(owner, "CMYK", setup.cmyk_other));
}

}  // namespace

bool CanUninstallProfile(const std::string& name, std::span<const ProfilePlace> places) {
  auto refuse = [&](std::string_view reason, const std::string& user) {
    alert(reason, name, user);
    return false;
  };
  if (const auto setup = color_setup_with(name)) {
    return refuse("Unable to uninstall the profile '%s' because it is used by the color setup '%s'",
                  *setup);
  }
  for (const ProfilePlace& place : places) {
    if (const auto set = calibration_set_with(name, place)) {
      return refuse(
          "Unable to uninstall the profile '%s' because it is used by the calibration set '%s'",
          *set);
    }
    if (const auto setup = PageSetupWithStandardCurve(place.owner, place.space, name)) {
      return refuse(
          "Unable to uninstall the profile '%s' because it is used by the page setup '%s'", *setup);
    }
  }
  return true;
}

void ReportLostSettings() {
  PageSetupLosses losses;
  for (const PageSetupEntry& entry : page_setup_manager.entries) {
    if (const auto setup = PeekPageSetup(entry.name)) losses.report(entry.name, *setup);
  }
  for_each_color_setup(report_losses_of);
  for (const std::string& owner : profile_owners()) {
    for (const std::string& space : CalibrationColorSpaces(owner)) {
      for_each_own_set({owner, space}, [&](const calset& set) {
        if (has_profile(owner, space, set.profile)) return;
        report_loss("Calibration set", set.name, "profile", set.profile);
      });
    }
  }
}

}  // namespace rip
