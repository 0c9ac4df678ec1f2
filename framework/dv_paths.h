// From PostScript's names of files to the system's paths and back. The one volume is the device
// %/%; a name without a device lies in the data folder. Each element goes through the mapping of
// file names, but behind a '/' at the start or a double one the rest is taken letter by letter.
#pragma once

#include <string>
#include <string_view>

namespace rip {

// Makes the folder, which ends in a separator, the one that relative names lie in.
void SetDvFolder(const std::string& folder);
const std::string& DvFolder();
const std::string& DvRootPs();
// The path up to and with this folder is never mapped.
void AddPathPrefix(const std::string& folder);

// Takes the volume off the path; nothing for a relative one.
std::string PutPsDevicePrefix(std::string_view& path);
std::string PutPsFileNameEx(std::string_view path, bool map);
inline std::string PutPsFileName(std::string_view path) {
  return PutPsFileNameEx(path, true);
}

// Whatever the use, an element that is there under its own name is taken as it is: operators copy
// files into the data folder without asking the mapping.
enum class PathUse {
  create,  // names that are new are entered in the mapping
  exact,   // the file is only looked for
  search,  // also without regard to case
};

// The path of a name without a device below a folder of the system.
std::string NativePathBelow(std::string folder, std::string_view name, PathUse use);

// `base` runs into `name`.
std::string BuildNativePathEx(std::string_view base, std::string_view name, bool map,
                              PathUse use = PathUse::create);
inline std::string BuildNativePath(std::string_view base, std::string_view name) {
  return BuildNativePathEx(base, name, true);
}
std::string build_dv_path(std::string_view name, PathUse use = PathUse::create);

// A folder as settings name it: a PostScript name, or a path of the system. Ends in a separator.
std::string NativeFolderOfSetting(std::string_view setting);

// The leaf, cut to what a name in a record holds.
std::string CopyLeafName(std::string_view path);

}  // namespace rip
