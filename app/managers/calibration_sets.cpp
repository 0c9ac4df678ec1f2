// Where calibration sets come from: a device's settings, another set, or a profile.
#include <algorithm>

#include "app/managers/calibration_groups.h"
#include "app/managers/colorant_selection.h"
#include "app/managers/device_prefs.h"
#include "app/managers/output_devices.h"
#include "app/managers/screen_names.h"
#include "app/shell/monitor.h"
#include "calibration/calset_editor.h"
#include "calibration/record_text.h"
#include "calibration/services.h"
#include "core/interp/operands.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

// The place of its resolution in the device's list, which is that of its ruling too.
size_t ruling_index(const DeviceUserPrefs& prefs) {
  const DeviceConfig* config = GetDeviceConfig(prefs.device);
  // Cut to the shorter of the two arrays, because the place found is used as an index into the
  // rulings as well. An unknown device gives 0 and skips the search.
  const size_t count =
      config ? std::min(std::size(config->x_resolutions), std::size(prefs.lpi)) : 0;
  for (size_t i = 0; i < count; ++i) {
    // The match is exact; a resolution that is not in the list ends at the first place.
    if (float(DeviceResolutionX(*config, int(i))) == prefs.x_resolution) return i;
  }
  return 0;
}

// Without the "~[N]" of an earlier copy.
std::string_view stem_of(std::string_view name) {
  // The last "~" decides: "Matte~[2]" gives "Matte", while "~[2]" stays whole, since a stem may
  // not be empty. Only the first digit is looked at, so "A~[2x" gives "A" too.
  const size_t mark = name.rfind('~');
  const bool is_copy = mark != name.npos && mark > 0 && mark + 2 < name.size() &&
                       name[mark + 1] == '[' && FwCharIsDigit(TextCode(name[mark + 2]));
  return is_copy ? name.substr(0, mark) : name;
}

// True if there are as many sets as profiles, and each set names a listed profile whose
// fingerprint hasn't changed. A profile that was skipped for an error leaves the group one set
// short, so it is tried again at the next update.
bool are_current(const CalibrationGroup& sets, const std::vector<std::string>& profiles,
                 const CalibrationPlace& place) {
  return sets.size() == profiles.size() && std::ranges::all_of(sets, [&](const calset& set) {
           return std::ranges::count(profiles, set.profile.text()) &&
                  set.profile_fingerprint ==
                      ProfileFingerprint(place.owner, place.space, set.profile);
         });
}

std::optional<calset> standard_set(const CalibrationPlace& place, const std::string& profile) {
  calset set;
  calset_init(set, place.owner, place.space);
  // Without channels there is nothing to calibrate; the caller reports the profile and goes on.
  if (set.channels.empty()) return {};
  set.name = set.profile = profile;
  set.profile_fingerprint = ProfileFingerprint(place.owner, place.space, profile);
  auto open = calset_open(set, place.owner, place.space, CalsetEditMode::uncalibrated);
  // A set that can't be opened for editing is still kept, as calset_init left it but with its name
  // and fingerprint; only a profile that fails to load drops it.
  if (!open) return set;
  if (!calset_load_profile(*open, profile)) return {};
  calset_reset_linear(*open);
  calset_close(open, true);
  return set;
}

}  // namespace

bool CalibrationScreeningApplies(std::string_view owner, std::string_view space) {
  const std::optional<ColorantSelection> selection = ColorantSelectionForDevice(owner);
  // A pseudo device has no output styles to ask, so the answer is fixed: true for "Press" and
  // false for others. A device without a selection goes the same way.
  if (is_pseudo_device(owner) || !selection) return owner == kPressDevice;
  // One screened style in the colour space is enough.
  return std::ranges::any_of(selection->output_styles(space),
                             [](const OutputStyle& style) { return style.format.screened != 0; });
}

calset NewCalibrationSet(std::string_view owner, std::string_view space) {
  const DeviceUserPrefs prefs = LoadDeviceUserPrefs(owner);
  const size_t ruling = ruling_index(prefs);
  calset set;
  set.resolution[0] = prefs.x_resolution;
  set.resolution[1] = prefs.y_resolution;
  // Both limits are offsets added to the ruling, so the lower one must be negative to reach below
  // it: 150 with -10 and 10 gives 140 to 160.
  set.frequency_range[0] = prefs.lpi[ruling] + prefs.lpi_below[ruling];
  set.frequency_range[1] = prefs.lpi[ruling] + prefs.lpi_above[ruling];
  set.screen_name = ScreenNameUsable(ScreenNameListLoad(owner), prefs.screen_name);
  // A negative exposure in the settings becomes 0 in the set.
  set.exposure = std::max(prefs.exposure, 0);
  set.force_solids = CalibrationScreeningApplies(owner, space);
  calset_init(set, owner, space);
  return set;
}

void CopyCalibrationSet(CalibrationGroup& sets, calset copy) {
  // Looks at `copy` by reference, so each call tests the name that the loop has just made.
  auto is_taken = [&] {
    return std::ranges::any_of(sets,
                               [&](const calset& set) { return set.name == copy.name.text(); });
  };
  // A name that is free stays as it is. With "Matte" and "Matte~[1]" present, a copy of
  // "Matte~[1]" is stripped to "Matte", tries "Matte~[1]" and ends as "Matte~[2]".
  for (int number = 1; is_taken(); ++number) {
    const std::string suffix = "~[" + std::to_string(number) + "]", stem(stem_of(copy.name));
    // The stem is cut so that the suffix and the closing zero fit into the field, and never within
    // a character. "~[10]" needs one byte more than "~[9]", so a long stem may lose another
    // character there.
    copy.name =
        stem.substr(0, FwStrWholeCharacters(stem, sizeof copy.name - 1 - suffix.size())) + suffix;
  }
  // Without a known name the commit takes the copy for a new set; with the one it was copied from,
  // it would move page setups from that set to this one.
  copy.known_name = "";
  sets.push_back(std::move(copy));
}

int32_t ProfileFingerprint(std::string_view owner, std::string_view space,
                           std::string_view profile) {
  const std::optional<std::string> text =
      read_record_text(FormatProfilePath(space, owner, FwPsPathEscaped(profile), false));
  if (!text) return 0;
  const auto* bytes = reinterpret_cast<const uint8_t*>(text->data());
  // The top bit makes the result negative, which keeps 0 free for a profile that can't be read.
  // Empty contents have checksum 1 and give -2147483647. Checksums that differ only in the top bit
  // become equal.
  return int32_t(adler32_update({bytes, text->size()}, 1) | 0x80000000);
}

void UpdateStandardCalibrationCurves(std::string_view owner, std::string_view space) {
  const CalibrationPlace place = {std::string(owner), std::string(space), kStandardCurvesGroup};
  std::vector<std::string> profiles = ListProfileNames(space, owner, false);
  std::erase(profiles, "Linear");
  const std::optional<CalibrationGroup> old = LoadCalibrationGroup(place, false);
  // Without profiles a group is not created, but one that still holds sets goes on to be
  // overwritten with an empty list.
  if (profiles.empty() && !old) return;
  if (old && are_current(*old, profiles, place)) return;
  gui_monitor_printf("Updating standard calibration curves for %s\n", owner);
  CalibrationGroup sets;
  for (const std::string& profile : profiles) {
    // A faulty profile costs only its own set; the others are still written.
    if (std::optional<calset> set = standard_set(place, profile)) {
      sets.push_back(std::move(*set));
    } else {
      gui_monitor_printf("Profile %s for device %s is incorrect, skipping...\n", profile, owner);
    }
  }
  // Written straight to the original, without a working copy, so it never counts as a pending
  // edit. A failure has already been reported by the save.
  SaveCalibrationGroup(sets, place, true);
}

void UpdatePressStandardCurves() {
  for (const std::string& space : CalibrationColorSpaces(kPressDevice)) {
    UpdateStandardCalibrationCurves(kPressDevice, space);
  }
}

}  // namespace rip
