// Files and folders of the data folder, by their PostScript names.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace rip {

// These three take paths of the system.
bool NativeFileExists(const std::string& path);
bool NativeFolderExists(const std::string& path);
bool CreateFoldersForPath(const std::string& path);  // all above its leaf

bool DvFileExists(std::string_view name);
// The file is there whole, or as it was before.
bool WriteDvFile(std::string_view name, std::string_view text);

// The files in a folder, whose name ends in '/', and `depth` folders further down. Each name begins
// with the folder's.
std::vector<std::string> DvFolderFiles(std::string_view folder, int depth = 0);
bool DeleteDvFolderFiles(std::string_view folder);

// The leaves of such names without their escapes, as far as they fit the name of a record.
std::vector<std::string> ListNamesEx(const std::vector<std::string>& names);
inline std::vector<std::string> ListDvFolderNames(std::string_view folder) {
  return ListNamesEx(DvFolderFiles(folder));
}

}  // namespace rip
