// Configuration records in the files of the data folder.
#include "framework/config/config_resources.h"

#include <set>

#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/resource_paths.h"
#include "platform/files.h"

namespace rip {
namespace {

constexpr std::string_view kPlainFile = "%os%";
constexpr const char* kTop = "Top";

std::set<std::string> bad_files;  // their paths

}  // namespace

std::string FindConfigFile(std::string_view name) {
  if (!name.starts_with(kPlainFile)) return FindResourceFile(name);
  std::string path = build_dv_path(name.substr(kPlainFile.size()), PathUse::exact);
  return NativeFileExists(path) ? path : "";
}

ConfigFileStamp StampOfConfigFile(std::string_view name) {
  platform::FileInfo info;
  const std::string path = FindConfigFile(name);
  if (platform::stat_path(path, info) != platform::Error::none) return {};
  return {info.identity, info.changed};
}

FwCfgResult ParseConfigFile(std::string_view name, FwCfgNode& root) {
  fwError ignored;
  FwCfgError cause;
  std::string path = FindConfigFile(name);
  return path.empty() ? FwCfgResult::file_failed : FwCfgParseFile(ignored, path, root, cause);
}

FwCfgResult WriteConfigFile(std::string_view name, const FwCfgNode& root) {
  fwError ignored;
  std::string path = name.starts_with(kPlainFile) ? build_dv_path(name.substr(kPlainFile.size()))
                                                  : ResourceFileToWrite(name);
  if (path.empty() || !CreateFoldersForPath(path)) return FwCfgResult::file_failed;
  if (bad_files.erase(path)) FwCfgSetAside(path);
  return FwCfgWriteFile(ignored, path, root);
}

FwCfgResult ReadConfigTree(FwCfgNode root, const FwCfgRecordDescriptor& descriptor, void* record) {
  if (descriptor.name) return FwCfgReadRecord(root, descriptor, record);
  FwCfgNode around;
  FwCfgNodeAdd(around, kTop, std::move(root));
  return FwCfgReadRecord(around, {kTop, descriptor.keys, descriptor.records}, record);
}

FwCfgNode ConfigTreeOf(const FwCfgRecordDescriptor& descriptor, const void* record) {
  FwCfgNode root;
  FwCfgWriteRecord(root,
                   {descriptor.name ? descriptor.name : kTop, descriptor.keys, descriptor.records},
                   record);
  return descriptor.name ? std::move(root) : std::move(root.members.back());
}

FwCfgResult ReadConfigRecord(std::string_view name, const FwCfgRecordDescriptor& descriptor,
                             void* record) {
  FwCfgNode root;
  FwCfgResult result = ParseConfigFile(name, root);
  return result == FwCfgResult::ok ? ReadConfigTree(std::move(root), descriptor, record) : result;
}

void KeepBadConfigFile(std::string_view name) {
  const std::string path = FindConfigFile(name);
  if (!path.empty()) bad_files.insert(path);
}

}  // namespace rip
