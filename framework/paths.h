// Names of files and folders, taken apart and put together without looking at the disk. The name
// of a folder ends in '/', that of a file doesn't; the tree as a whole is the volume "/".
#pragma once

#include <string>
#include <string_view>

namespace rip {

inline bool FwFileIsAbsolute(std::string_view path) {
  return path.starts_with('/');
}
inline bool FwFileIsVolume(std::string_view path) {
  return path == "/";
}
inline bool FwFileIsFolder(std::string_view path) {
  return path.ends_with('/') && !FwFileIsVolume(path);
}

// What follows the last separator, nothing for a folder; and what comes before that, with it.
std::string_view FwFileLeafname(std::string_view path);
std::string_view FwFileParent(std::string_view path);

// Each answers whether it changed the path.
bool FwFileEnsureTrailingSeparator(std::string& path);  // not on an empty path
bool FwFileStripTrailingSeparator(std::string& path);   // not that of the volume

// Exactly one separator comes between the two.
std::string FwFileJoin(std::string_view path, std::string_view element);

// Puts another extension in the place of the name's own, or with an empty one removes it and the
// full stop. False for a name that has none.
bool FwFileReplaceExtension(std::string& path, std::string_view extension);

}  // namespace rip
