// Files and folders by their names: what they are, and how they are made, copied, renamed and
// deleted. Relative names belong to the folder in which the program was started, whatever the
// current one is by now.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "framework/errors.h"
#include "framework/plugin_records.h"

namespace rip {

void FcFileInit();              // once at start-up
const std::string& FwAppDir();  // of the program's own file; both end in '/'
const std::string& FwStartupDir();

// What a name may be.
enum FwNameForms : unsigned { kNameFile = 1, kNameFolder = 2, kNameVolume = 4, kNameAny = 7 };
// Makes the name absolute.
bool FwFileCheckName(fwError& error, std::string& name, unsigned forms);

// The new file appears under its name when it is complete.
bool FwFileCopy(fwError& error, const std::string& from, const std::string& to, bool replace);
bool FwFileRename(fwError& error, const std::string& from, const std::string& to, bool replace);
bool FwFileDelete(fwError& error, const std::string& name);  // also an empty folder

bool FwFileGetInfo(fwError& error, const std::string& name, FpFileInfo& info);
enum FwInfoFlags : unsigned {
  kInfoReadOnly = 1,
  kInfoModified = 2,
  kInfoAccessed = 1u << 30,
  kInfoCreated = 1u << 31,  // accepted, but the system keeps its own
};
bool FwFileSetInfo(fwError& error, const std::string& name, const FpFileInfo& info, unsigned flags);
double FwFileTimeToSeconds(int64_t time);  // since 1970

bool FwFileDiskFree(fwError& error, const std::string& name, FpDiskFreeInfo& info);
bool FwFilenamesReferToSameFile(fwError& error, const std::string& a, const std::string& b);
bool FwFilenamesReferToSameDisk(fwError& error, const std::string& a, const std::string& b);
bool FwFilenameLengthOK(const std::string& name);

enum FwDirFlags : unsigned {
  kDirParents = 0x10000,  // make those that are missing
  kDirMayExist = 0x20000,
};
bool FwDirCreate(fwError& error, const std::string& folder, unsigned flags = 0);

// The names that were in a folder when it was opened, sorted by their bytes.
struct FwDirRecord {
  std::string folder;
  std::vector<std::string> names;
  size_t next = 0;
};
std::unique_ptr<FwDirRecord> FwDirOpen(fwError& error, const std::string& folder);
// False at the end, which is no error. The information is that of now; null when it isn't wanted.
bool FwDirNext(fwError& error, FwDirRecord& record, std::string& name, FpFileInfo* info);

}  // namespace rip
