// From PostScript's names of files to the system's paths and back.
#include "framework/dv_paths.h"

#include <algorithm>
#include <vector>

#include "framework/file_mapping.h"
#include "framework/paths.h"
#include "framework/ps_path.h"
#include "framework/text.h"
#include "platform/files.h"

namespace rip {
namespace {

constexpr std::string_view kVolume = "%/%";
constexpr size_t kTooLongForAFile = 256;  // so whatever is done with such a name fails

struct PathPrefix {
  std::string native;
  std::string ps;
};
std::vector<PathPrefix> prefixes;  // the longer before the shorter
std::string dv_folder, dv_root;

std::string ps_elements(std::string_view path, NameKind kind, bool map) {
  std::string name;
  while (!path.empty()) {
    std::string_view element = path.substr(0, path.find('/'));
    bool was_mapping = map;
    std::string mapped = element.empty() ? "" : MapNativeNameToPs(element, kind, map);
    if (was_mapping && !map) name += '/';
    name += FwPsPathEscaped(mapped);
    path.remove_prefix(element.size());
    if (path.empty()) break;
    name += '/';
    path.remove_prefix(1);
  }
  return name;
}

bool is_there(const std::string& path) {
  platform::FileInfo info;
  return platform::stat_path(path, info, false) == platform::Error::none;
}

std::string path_of_element(const std::string& folder, std::string element, PathUse use,
                            bool leaf) {
  NameKind kind = GetVolumeNameKind(folder);
  if (const std::string* native = KnownNativeName(element, kind)) return folder + *native;
  bool creates = use == PathUse::create && IsFileMappingActive();
  if (element.find('/') == element.npos) {
    // New files whose names differ only in case are kept apart; their folders are not.
    bool any_case = use != PathUse::exact && !(creates && leaf);
    std::string path = folder + element;
    const bool found =
        any_case ? platform::resolve_without_case(folder, element, path) : is_there(path);
    // What has such a name on the disk may be the file of another name.
    if (found && !KnownPsName(std::string_view(path).substr(folder.size()), kind)) return path;
  }
  const std::string nowhere(kTooLongForAFile, '?');
  if (creates) {
    const std::string native = MapPsNameToNative(element, kind, folder);
    return folder + (native.empty() ? nowhere : native);
  }
  if (KnownPsName(element, kind)) return folder + nowhere;
  std::ranges::replace(element, '/', '?');  // which is no way into another folder
  return folder + element;
}

}  // namespace

void SetDvFolder(const std::string& folder) {
  prefixes.clear();
  dv_folder = folder;
  AddPathPrefix(folder);
  dv_root = PutPsFileName(folder);
}

const std::string& DvFolder() {
  return dv_folder;
}

const std::string& DvRootPs() {
  return dv_root;
}

void AddPathPrefix(const std::string& folder) {
  std::string_view path = folder;
  std::string ps = PutPsDevicePrefix(path);
  ps += ps_elements(path, kLongNames, false);
  auto shorter = std::ranges::find_if(
      prefixes, [&](const PathPrefix& prefix) { return ps.starts_with(prefix.ps); });
  prefixes.insert(shorter, {folder, ps});
}

std::string PutPsDevicePrefix(std::string_view& path) {
  if (!FwFileIsAbsolute(path)) return {};
  path.remove_prefix(1);
  return std::string(kVolume);
}

std::string PutPsFileNameEx(std::string_view path, bool map) {
  NameKind kind = GetVolumeNameKind(path);
  for (const PathPrefix& prefix : prefixes) {
    if (!map || !path.starts_with(prefix.native)) continue;
    return prefix.ps + ps_elements(path.substr(prefix.native.size()), kind, true);
  }
  std::string name = PutPsDevicePrefix(path);
  return name + (map ? "" : "/") + ps_elements(path, kind, map);
}

std::string NativePathBelow(std::string folder, std::string_view name, PathUse use) {
  FwFileEnsureTrailingSeparator(folder);
  for (bool literal = false; !name.empty();) {
    std::string element = FwPsPathUnescaped(FwPsPathTakeElement(name));
    if (element.empty()) {
      literal = true;
    } else {
      folder = literal ? folder + element : path_of_element(folder, element, use, name.empty());
      if (!name.empty()) folder += '/';
    }
    if (!name.empty()) name.remove_prefix(1);
  }
  return folder;
}

std::string BuildNativePathEx(std::string_view base, std::string_view name, bool map, PathUse use) {
  std::string whole = std::string(base) + std::string(name);
  for (const PathPrefix& prefix : prefixes) {
    if (!map || !whole.starts_with(prefix.ps)) continue;
    return NativePathBelow(prefix.native, std::string_view(whole).substr(prefix.ps.size()), use);
  }
  std::string rest = (map ? "" : "/") + std::string(FwPsPathSkipDevice(whole));
  return NativePathBelow(whole.starts_with('%') ? "/" : "", rest, use);
}

std::string build_dv_path(std::string_view name, PathUse use) {
  if (name.starts_with('%')) return BuildNativePathEx(name, "", true, use);
  return NativePathBelow(dv_folder, name, use);
}

std::string NativeFolderOfSetting(std::string_view setting) {
  std::string folder = FwFileIsAbsolute(setting) ? std::string(setting) : build_dv_path(setting);
  FwFileEnsureTrailingSeparator(folder);
  return folder;
}

std::string CopyLeafName(std::string_view path) {
  constexpr size_t kLongest = 31;
  std::string_view leaf = FwFileLeafname(path);
  return std::string(leaf.substr(0, FwStrWholeCharacters(leaf, kLongest)));
}

}  // namespace rip
