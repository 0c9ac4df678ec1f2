// The walk over a folder. Links are followed, so the walk looks out for where it has been.
#include "tools/pluginstaller/tree_copy.h"

#include <algorithm>
#include <vector>

#include "framework/file_system.h"
#include "framework/paths.h"
#include "platform/files.h"

namespace rip {
namespace {

using platform::FileInfo;

bool look_at(const std::string& path, FileInfo& info) {
  return platform::stat_path(path, info) == platform::Error::none;
}

bool is_same(const FileInfo& a, const FileInfo& b) {
  return a.device == b.device && a.identity == b.identity;
}

// Whether the path, which need not exist, is that folder or lies below it.
bool lies_in(std::string path, const FileInfo& folder) {
  FileInfo info, above;
  while (!look_at(path, info) || !info.is_folder) {
    FwFileStripTrailingSeparator(path);
    path = FwFileParent(path);
  }
  for (; !is_same(info, folder); info = above) {
    if (!look_at(path += "/..", above) || is_same(above, info)) return false;
  }
  return true;
}

std::string companion_of(const std::string& path) {
  return std::string(FwFileParent(path)) + ".rsrc/" + std::string(FwFileLeafname(path));
}

class TreeCopy {
 public:
  TreeCopy(fwError& error, const FwCopyProgress& progress, bool replace)
      : error_(error), progress_(progress), replace_(replace) {}

  bool copy(const std::string& source, const std::string& destination) {
    FileInfo info;
    if (!FwErrorSetSystem(error_, platform::stat_path(source, info), source)) return false;
    return info.is_folder ? copy_folder(source + "/", destination + "/", info)
                          : copy_file(source, destination, info);
  }

 private:
  bool report(const std::string& destination) {
    return !progress_ || progress_(destination) || FwErrorSet(error_, fwErrorAbort);
  }

  bool copy_file(const std::string& source, const std::string& destination, const FileInfo& info) {
    FileInfo old;
    const bool is_there = replace_ && look_at(destination, old) && is_same(old, info);
    return (is_there || (FwDirCreate(error_, std::string(FwFileParent(destination)),
                                     kDirParents | kDirMayExist) &&
                         FwFileCopy(error_, source, destination, replace_))) &&
           report(destination);
  }

  bool copy_folder(const std::string& source, const std::string& destination,
                   const FileInfo& info) {
    auto is_this = [&](const FileInfo& other) { return is_same(other, info); };
    if (lies_in(destination, info) || std::ranges::any_of(entered_, is_this)) {
      return FwErrorSet(error_, fwErrorInUse, "Folder", source);
    }
    const auto entries = FwDirOpen(error_, source);
    if (!entries || !FwDirCreate(error_, destination, kDirParents | kDirMayExist) ||
        !report(destination)) {
      return false;
    }
    static_cast<void>(platform::set_writable(destination, true));  // an earlier copy may not be
    entered_.push_back(info);
    const bool copied = std::ranges::all_of(entries->names, [&](const std::string& name) {
      return copy(source + name, destination + name);
    });
    entered_.pop_back();
    if (!info.writable) static_cast<void>(platform::set_writable(destination, false));
    return copied;
  }

  fwError& error_;
  const FwCopyProgress& progress_;
  bool replace_;
  std::vector<FileInfo> entered_;
};

}  // namespace

bool FwFileCopy(fwError& error, std::string source, std::string destination,
                const FwCopyProgress& progress, unsigned flags) {
  if (flags & ~(kCopyReplace | kCopySpare)) return FwErrorSet(error, fwErrorIllegalValue);
  for (std::string* name : {&source, &destination}) {
    if (!FwFileCheckName(error, *name, kNameFile | kNameFolder)) return false;
    while (FwFileStripTrailingSeparator(*name)) continue;
  }
  TreeCopy tree(error, progress, flags & kCopyReplace);
  FileInfo info;
  const bool has_companion = look_at(source, info) && look_at(companion_of(source), info);
  return (!has_companion || tree.copy(companion_of(source), companion_of(destination))) &&
         tree.copy(source, destination);
}

}  // namespace rip
