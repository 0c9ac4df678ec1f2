// The records and files of colour setups.
#include "app/managers/color_setups.h"

#include <algorithm>

#include "app/managers/device_prefs.h"
#include "app/managers/page_setup_rules.h"
#include "app/managers/separations_manager.h"
#include "app/shell/settings_files.h"
#include "framework/ps_path.h"

namespace rip {
namespace {

// Stores the colour setups of a device and colour space as one list in one file, and carries an
// edit of them through to it. OpenColorSetupGroup splits the list into the setups an operator is
// shown and those kept hidden. CommitColorSetupGroups joins both parts again and writes each group
// that was changed. The page setup rules hear of deleted setups only after the new list has been
// written.
constexpr ConfigKey kColorSetupKeys[] = {
    RIP_KEY(ColorSetup, type, "/Type"),
    RIP_KEY(ColorSetup, name, "/SetupName"),
    RIP_KEY(ColorSetup, set_page_to_source_white, "/SetPageToSourceWhite"),
    RIP_KEY(ColorSetup, color_adjustments, "/ColorAdjustments"),
    RIP_KEY(ColorSetup, emulating, "/Emulating"),
    RIP_KEY(ColorSetup, cmyk_image, "/InterpretCMYKImage"),
    RIP_KEY(ColorSetup, cmyk_other, "/InterpretCMYKOther"),
    RIP_KEY(ColorSetup, rgb, "/InterpretRGB"),
    RIP_KEY(ColorSetup, lighting, "/Lighting"),
    RIP_KEY(ColorSetup, profile, "/Profile"),
    RIP_KEY(ColorSetup, picture, "/Picture"),
    RIP_KEY(ColorSetup, logo, "/Logo"),
    RIP_KEY(ColorSetup, vignette, "/Vignette"),
    RIP_KEY(ColorSetup, named_color, "/NamedColor"),
    RIP_KEY(ColorSetup, other, "/Other"),
    RIP_KEY(ColorSetup, preserve_black, "/PreserveBlack"),
    RIP_KEY(ColorSetup, override_color_management, "/OverrideColorManagement"),
};
constexpr FwCfgRecordDescriptor kSetup = {"TCMS", kColorSetupKeys};

std::string color_setups_file(std::string_view device, std::string_view space) {
  return "%os%Config/Devices/DevTCMS/" + FwPsPathEscaped(device) + "/" + FwPsPathEscaped(space);
}

bool commit(ColorSetupGroup& group) {
  // The save replaces the whole list, so the hidden setups must go along or they would be lost.
  // They end up behind the shown ones, whatever their places were before.
  std::vector<ColorSetup> all = group.shown;
  all.insert(all.end(), group.hidden.begin(), group.hidden.end());
  // On a failure `deleted` and `changed` stay as they are, so a later commit tries the same group
  // again and no page setup has lost a setup that the file still holds.
  if (!SaveColorSetups(group.device, group.space, all)) return false;
  for (const ColorSetup& setup : group.deleted) {
    OnColorSetupDeleted(group.device, group.space, setup.name);
  }
  // Cleared so that a second commit of the same group doesn't report these deletions again.
  group.deleted.clear();
  group.changed = false;
  return true;
}

}  // namespace

// The same descriptor for use elsewhere; `kSetup` has to be a constant in this file because it is
// a template argument of the list records below.
constinit const FwCfgRecordDescriptor kColorSetupRecord = kSetup;

std::vector<ColorSetup> LoadColorSetups(std::string_view device, std::string_view space) {
  std::vector<ColorSetup> setups;
  // Without a colour space there is no file to name, so the list is empty and nothing is read or
  // reported.
  if (space.empty()) return setups;
  LoadSettings(color_setups_file(device, space), kConfigList<ColorSetup, kSetup>, setups,
               message_text("while loading setup list for device '%s'", device));
  return setups;
}

bool SaveColorSetups(std::string_view device, std::string_view space,
                     const std::vector<ColorSetup>& setups) {
  return SaveSettings(color_setups_file(device, space), kConfigList<ColorSetup, kSetup>, &setups,
                      "while saving TCMS Setups");
}

bool DeviceTakesProfiles(std::string_view device, std::string_view space) {
  return DeviceOffersColorSpace(device, space, StyleCriterion::color_setup_family);
}

std::vector<std::string> ColorSetupSpaces(std::string_view device) {
  return ListDeviceColorSpaces(device, StyleCriterion::color_setup_family);
}

// Keeps the current space while the device still offers it, so a choice survives a refresh.
// Otherwise it takes the colour family of the device's chosen style, then the first space offered,
// and an empty text if there are none.
std::string ChooseColorSetupSpace(std::string_view device, std::string_view current) {
  const std::vector<std::string> spaces = ColorSetupSpaces(device);
  if (std::ranges::count(spaces, current)) return std::string(current);
  const StyleSummary* style = FindSeparationStyle(device, LoadDeviceUserPrefs(device).style);
  if (style && std::ranges::count(spaces, style->family.text())) return style->family.text();
  return spaces.empty() ? "" : spaces.front();
}

ColorSetupGroup OpenColorSetupGroup(std::string_view device, std::string_view space) {
  ColorSetupGroup group = {std::string(device), std::string(space)};
  for (const ColorSetup& setup : LoadColorSetups(device, space)) {
    // Setups of other types are not dropped but set aside in `hidden`, from where the commit
    // writes them back.
    const bool offered = setup.type == "ICC" || setup.type == "TSCS" || setup.type == "TFCS";
    (offered ? group.shown : group.hidden).push_back(setup);
  }
  return group;
}

bool CommitColorSetupGroups(std::vector<ColorSetupGroup>& groups) {
  bool all = true;
  // `&=` evaluates its right side even when `all` is already false, so one failed group doesn't
  // keep the later ones from being saved. Unchanged groups count as saved without a write.
  for (ColorSetupGroup& group : groups) all &= !group.changed || commit(group);
  // One alert for the whole run, however many groups have failed.
  if (!all) alert("Failed to save all of Color Setup Manager state");
  return all;
}

}  // namespace rip
