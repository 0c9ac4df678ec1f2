// Where the program's data is.
#include "framework/data_folders.h"

#include <cstdlib>

#include "framework/file_system.h"
#include "framework/paths.h"

namespace rip {
namespace {

constexpr char kSharedTree[] = "pc-all/all";

bool exists(const std::string& path) {
  fwError ignored;
  FpFileInfo info;
  return FwFileGetInfo(ignored, path, info);
}

// The folder so many levels up, and the path from there back down; false above the top.
bool climb(std::string folder, int levels, std::string& up, std::string& down) {
  down.clear();
  while (levels-- > 0) {
    if (!FwFileStripTrailingSeparator(folder)) return false;
    down = std::string(FwFileLeafname(folder)) + "/" + down;
    folder = FwFileParent(folder);
  }
  up = folder;
  return true;
}

// A tree beside the one that the program is in has the folder in the program's place, or where the
// trees of one release keep what they share.
bool find_in_siblings(const std::string& app, const std::string& name, std::string& found) {
  std::string trees, place, build, shared;
  if (!climb(app, 5, trees, place)) return false;
  fwError ignored;
  auto siblings = FwDirOpen(ignored, trees);
  if (!siblings) return false;
  place.erase(0, place.find('/') + 1);  // below the program's own tree
  std::string above_build;
  climb(place, 2, above_build, build);
  std::string sibling;
  FpFileInfo info;
  while (FwDirNext(ignored, *siblings, sibling, &info)) {
    if (info.kind != FpFileInfo::kFolder) continue;
    found = trees + sibling + "/" + place + name;
    if (exists(found)) return true;
    std::string candidate = trees + sibling + "/" + above_build + kSharedTree + "/" + name;
    if (shared.empty() && exists(candidate)) shared = candidate;
  }
  found = shared;
  return !shared.empty();
}

}  // namespace

std::string find_data_folder(const std::string& app, const std::string& startup,
                             const std::string& name) {
  std::string found = app + name, up, down;
  if (exists(found) || find_in_siblings(app, name, found)) return found + "/";
  if (climb(app, 2, up, down)) {
    found = up + kSharedTree + "/" + name;
    if (exists(found)) return found + "/";
    if (climb(app, 4, up, down) && exists(up + name)) return up + name + "/";
  }
  found = startup + name;
  return exists(found) ? found + "/" : "";
}

const std::string& FwFindDvFolder() {
  static std::string folder;
  if (!folder.empty()) return folder;
  const char* chosen = std::getenv("RIP_DV");
  if (chosen && *chosen) {
    std::string path = FwFileIsAbsolute(chosen) ? chosen : FwStartupDir() + chosen;
    FwFileEnsureTrailingSeparator(path);
    if (exists(path)) folder = path;
  } else {
    folder = find_data_folder(FwAppDir(), FwStartupDir(), "DV");
  }
  return folder;
}

const std::string& FwFindMessagesFolder() {
  static std::string folder;
  if (folder.empty()) folder = find_data_folder(FwAppDir(), FwStartupDir(), "Messages");
  return folder;
}

}  // namespace rip
