// Whether the data folder in use is as new as the program.
#include "app/shell/delivered_files.h"

#include <algorithm>
#include <string>

#include "app/shell/monitor.h"
#include "framework/dv_paths.h"
#include "framework/file_system.h"
#include "platform/contents.h"
#include "platform/files.h"

namespace rip {
namespace {

// Counted from 0 for the folders that ReportOldDataFolder names. Files in "Devices/a/b/" are still
// compared, but a folder inside that is taken as delivered without a look.
constexpr int kDeepest = 2;

// A file that can't be read on either side counts as different, so one missing from the data
// folder is found as well.
bool has_same_contents(const std::string& a, const std::string& b) {
  std::string first, second;
  return platform::read_contents(a, first) == platform::Error::none &&
         platform::read_contents(b, second) == platform::Error::none && first == second;
}

// Whether all plug-ins and procedure sets in the folder are in the data folder, too.
bool is_delivered(const std::string& own, const std::string& below, int depth = 0) {
  // Shared with the callback: after the first difference the remaining entries are passed over. A
  // folder that can't be listed leaves it true, so a missing folder is no difference.
  bool all = true;
  static_cast<void>(platform::list_folder(own + below, [&](std::string_view name) {
    const std::string path = below + std::string(name);
    platform::FileInfo info;
    if (!all || stat_path(own + path, info) != platform::Error::none) return;
    if (info.is_folder) {
      all = depth == kDeepest || is_delivered(own, path + "/", depth + 1);
    } else if (name.ends_with(".i32") || below == "ProcSet/") {
      // Directly in "ProcSet/" each file is compared, elsewhere only those that end in ".i32".
      // Other files may differ without a report.
      all = has_same_contents(own + path, DvFolder() + path);
    }
  }));
  return all;
}

}  // namespace

void ReportOldDataFolder() {
  const std::string own = FwAppDir() + "DV/";
  fwError none;
  if (FwFilenamesReferToSameFile(none, own, DvFolder())) return;
  const auto folders = {"ProcSet/", "Devices/", "Inputs/", "Extensions/", "Crdgen/"};
  // Stops at the first folder with a difference, so there is one message at most.
  if (std::ranges::all_of(folders, [&](const char* name) { return is_delivered(own, name); }))
    return;
  gui_monitor_printf(
      "Plug-ins or procedure sets in %s are of another version than the program: copy those of "
      "%s\n",
      DvFolder(), own);
}

}  // namespace rip
