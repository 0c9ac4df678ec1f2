// The folders in which installed profiles lie.
#include "app/managers/icc_removal.h"

#include <algorithm>

#include "app/managers/calibration_groups.h"
#include "app/managers/color_setups.h"
#include "app/managers/needs.h"
#include "app/managers/output_devices.h"
#include "app/shell/alerts.h"
#include "calibration/calprofile.h"
#include "calibration/record_text.h"
#include "calibration/services.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

// Lists and deletes the resources that were made of ICC profiles, going through folders worked out
// from a filter. Listing and removal share folders_of, and both leave out files that is_ours does
// not recognise by their header. The uses of a profile are merged under its name. A removal first
// asks whether all the files of a profile may go, then deletes them with their dictionaries, then
// updates the calibration curves.
constexpr const char* kWords[] = {"CMYK", "RGB", "Gray"};

struct Folder {
  std::string path;  // ends in '/'
  IccUse use;
  // Filled in for device profiles alone, where the dictionaries and the update of the curves need
  // them.
  std::string device = {}, space = {};
};

std::vector<std::string> devices_of(const IccProfileFilter& filter) {
  if (filter.device != kAnyChoice)
    return {std::string(CalibrationDeviceOfDisplayName(filter.device))};
  std::vector<std::string> devices = DeviceNames();
  devices.insert(devices.begin(), kPressDevice);
  return devices;
}

std::vector<Folder> folders_of(const IccProfileFilter& filter) {
  // Emulations belong to no device or space, so this folder is there whatever the filter says.
  std::vector<Folder> folders = {{"Emulation/", kEmulationUse}};
  for (const std::string word : kWords) {
    if (filter.space != kAnyChoice && filter.space != "Device" + word) continue;
    folders.push_back({"Interpret" + word + "/", kInputUse});
    for (const std::string& device : devices_of(filter)) {
      folders.push_back({FormatProfilePath("Device" + word, device, "", false), kDeviceProfileUse,
                         device, "Device" + word});
      // Gray gets a folder for device profiles but none for links. For "DeviceRGB" and one device
      // the list is Emulation, InterpretRGB, the device's profiles and its DeviceLinkRGB folder.
      if (word == "Gray") continue;
      folders.push_back(
          {"DeviceLink" + word + "/" + FwPsPathEscaped(device) + "/", kDeviceLinkUse});
    }
  }
  return folders;
}

bool is_ours(const std::string& path) {
  // The newline in front lets a comment on the very first line match too. A file that can't be
  // read leaves just that newline and is not ours.
  const std::string header = "\n" + read_record_text(path, "\n%%EndComments").value_or("");
  constexpr std::string_view kCreator = "\n%%Creator";
  // One creator line with other words is enough to reject the file, even if another one fits.
  for (size_t at = 0; (at = header.find(kCreator, at)) != header.npos; ++at) {
    const std::string_view rest = std::string_view(header).substr(at + kCreator.size());
    if (!rest.starts_with(": Tessarine from ICC 3.0 import to")) return false;
  }
  return header.find("\n%%ICC Profile") != header.npos;
}

bool delete_resource(const std::string& path) {
  // A file that is not there counts as deleted, so an alert comes only for one that remains.
  if (BootFsDeleteFile(path) || !BootFsFileStatus(path)) return true;
  alert("Unable to delete \"%s\"", path);
  return false;
}

// Those that it lists, as far as they bear its own name: "name-2" has dictionaries that look alike.
std::vector<std::string> dictionaries_of(const Folder& folder, const std::string& leaf) {
  constexpr std::string_view kDevice = "%fs%";
  const std::string base = "ICCcrd/" + FwPsPathEscaped(folder.device) + "/" + leaf;
  std::vector<std::string> paths;
  const std::optional<calprofile> profile = calprofile_read(folder.path + leaf, false);
  if (!profile) return paths;
  for (const calprofile_external_crd& crd : profile->external_crds) {
    if (!crd.file_name.starts_with(kDevice)) continue;
    const std::string path = crd.file_name.substr(kDevice.size());
    // For a base ending in "Coated" this takes "Coated", "Coateda" and "Coated-1", but not
    // "Coated2".
    if (path == base || path == base + "a" || path.starts_with(base + "-")) paths.push_back(path);
  }
  return paths;
}

bool uninstall(const std::string& name, unsigned uses, const IccProfileFilter& filter) {
  const std::string leaf = FwPsPathEscaped(name);
  std::vector<Folder> folders = folders_of(filter);
  // If no file is left after this, there is nothing to refuse or delete, and the answer is true.
  std::erase_if(folders, [&](const Folder& folder) {
    return !(folder.use & uses) || !is_ours(folder.path + leaf);
  });
  auto may_go = [&](const Folder& folder) {
    return MayRemove({Thing::profile, name, folder.path});
  };
  // Asked for all folders before the first deletion, so that a refusal leaves the profile whole.
  if (!std::ranges::all_of(folders, may_go)) return false;
  bool all = true;
  for (const Folder& folder : folders) {
    std::vector<std::string> dictionaries;
    // Read before the deletion, since the profile itself holds the list of its dictionaries.
    if (folder.use == kDeviceProfileUse) dictionaries = dictionaries_of(folder, leaf);
    // A profile that stays keeps its dictionaries, which it still refers to.
    if (!delete_resource(folder.path + leaf)) {
      all = false;
      continue;
    }
    for (const std::string& path : dictionaries) all &= delete_resource(path);
  }
  // Nobody is to choose its curves from now on.
  for (const Folder& folder : folders) {
    if (folder.use == kDeviceProfileUse) {
      UpdateStandardCalibrationCurves(folder.device, folder.space);
    }
  }
  return all;
}

}  // namespace

std::vector<std::string> IccFilterSpaces(const IccProfileFilter& filter) {
  if (filter.device == kAnyChoice) return {"DeviceCMYK", "DeviceRGB", "DeviceGray"};
  return ColorSetupSpaces(CalibrationDeviceOfDisplayName(filter.device));
}

std::vector<InstalledIccProfile> ListInstalledIccProfiles(const IccProfileFilter& filter) {
  std::vector<InstalledIccProfile> profiles;
  for (const Folder& folder : folders_of(filter)) {
    for (const std::string& name : ListBootFsNames(folder.path + "*")) {
      if (!is_ours(folder.path + FwPsPathEscaped(name))) continue;
      auto known = std::ranges::find(profiles, name, &InstalledIccProfile::name);
      // Inserting can move the whole vector, so the iterator is taken from the result. A name
      // found as an emulation and as an input space ends up with uses 1 | 2 = 3.
      if (known == profiles.end()) known = profiles.insert(known, {name, 0});
      known->uses |= folder.use;
    }
  }
  return profiles;
}

bool UninstallIccProfiles(std::span<const std::string> names, unsigned uses,
                          const IccProfileFilter& filter) {
  if (!confirm("Are you sure you wish to delete the selected profile(s)?")) return false;
  bool all = true;
  // With &= the remaining names still get their turn after one has failed.
  for (const std::string& name : names) all &= uninstall(name, uses, filter);
  return all;
}

}  // namespace rip
