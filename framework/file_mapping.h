// Names in PostScript are any bytes; files can't have all of them. An element of a path that can't
// be kept as it is gets a made-up name, for ever: the pairs stand in FILEMAP.DAT of the data
// folder, and for programs to read in FILEMAP.PS. Until InitFileMapping every name stands for
// itself.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "framework/native_names.h"

namespace rip {

// `folder` ends in a separator. Files that contradict themselves end the program.
void InitFileMapping(const std::string& folder);
void ShutDownFileMapping();
bool IsFileMappingActive();

// Every volume here has long names.
inline NameKind GetVolumeNameKind(std::string_view /*path*/) {
  return kLongNames;
}

// Both may enter the name, and it is on the disk when they return. While nothing can be written, a
// name that stands for itself is entered later, and for one that would have to be made up the first
// answers nothing. What it makes up is the name of no file in the folder. The second clears `map`
// for a name that would not lead back to itself.
std::string MapPsNameToNative(std::string_view element, NameKind kind,
                              const std::string& folder = {});
std::string MapNativeNameToPs(std::string_view element, NameKind kind, bool& map);
NameKind RegisterCanonicalName(std::string_view name, NameKind kind);

// What is entered already, or null. For those who only look for a file: nothing grows by that.
const std::string* KnownNativeName(std::string_view element, NameKind kind);
const std::string* KnownPsName(std::string_view element, NameKind kind);

// Reads "/KEY [ (a)(b) ... ]" until `each` answers false; true when it came to the end. What is
// wrong is said on the monitor. A relative name lies in the data folder.
using PsPairTaker = std::function<bool(const std::string& first, const std::string& second)>;
bool ReadPsPairsFile(const std::string& file, std::string_view key, const PsPairTaker& each);

// Gives the files that came with a plug-in, below its own list of pairs, the names that they have
// here.
bool RemapPluginFolder(const std::string& mapping_file);

// The records of FILEMAP.DAT, for tests: what is wrong with them, or nothing.
std::string check_file_mapping_text(std::string_view text);

}  // namespace rip
