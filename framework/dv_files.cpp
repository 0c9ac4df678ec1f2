// Files and folders of the data folder.
#include "framework/dv_files.h"

#include "framework/config/config_files.h"
#include "framework/dv_paths.h"
#include "framework/file_mapping.h"
#include "framework/file_system.h"
#include "framework/paths.h"
#include "framework/ps_path.h"
#include "platform/files.h"

namespace rip {
namespace {

void collect_files(const std::string& path, const std::string& before, int depth,
                   std::vector<std::string>& names) {
  static_cast<void>(platform::list_folder(path, [&](std::string_view leaf) {
    const std::string* mapped = KnownPsName(leaf, GetVolumeNameKind(path));
    std::string name = before + FwPsPathEscaped(mapped ? *mapped : leaf);
    std::string inner = FwFileJoin(path, leaf);
    if (NativeFileExists(inner)) {
      names.push_back(name);
    } else if (depth > 0) {
      collect_files(inner, name + "/", depth - 1, names);
    }
  }));
}

}  // namespace

bool NativeFileExists(const std::string& path) {
  platform::FileInfo info;
  return platform::stat_path(path, info) == platform::Error::none && info.is_regular;
}

bool NativeFolderExists(const std::string& path) {
  platform::FileInfo info;
  return platform::stat_path(path, info) == platform::Error::none && info.is_folder;
}

bool CreateFoldersForPath(const std::string& path) {
  fwError ignored;
  std::string folder(FwFileParent(path));
  return NativeFolderExists(folder) || FwDirCreate(ignored, folder, kDirParents | kDirMayExist);
}

bool DvFileExists(std::string_view name) {
  return NativeFileExists(build_dv_path(name, PathUse::exact));
}

bool WriteDvFile(std::string_view name, std::string_view text) {
  fwError ignored;
  std::string path = build_dv_path(name);
  return CreateFoldersForPath(path) && FwCfgWriteText(ignored, path, text) == FwCfgResult::ok;
}

std::vector<std::string> DvFolderFiles(std::string_view folder, int depth) {
  std::vector<std::string> names;
  collect_files(build_dv_path(folder, PathUse::exact), std::string(folder), depth, names);
  return names;
}

bool DeleteDvFolderFiles(std::string_view folder) {
  bool all = true;
  for (const std::string& name : DvFolderFiles(folder)) {
    all &= platform::delete_file(build_dv_path(name, PathUse::exact)) == platform::Error::none;
  }
  return all;
}

std::vector<std::string> ListNamesEx(const std::vector<std::string>& names) {
  constexpr size_t kNameSize = 32;
  std::vector<std::string> leaves;
  for (const std::string& name : names) {
    std::string leaf = FwPsPathUnescaped(FwPsPathLeafName(name));
    if (leaf.size() < kNameSize) leaves.push_back(std::move(leaf));
  }
  return leaves;
}

}  // namespace rip
