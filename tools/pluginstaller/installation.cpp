// From the list file to the copies.
#include "tools/pluginstaller/installation.h"

#include <cstdio>

#include "framework/config/config_files.h"
#include "framework/dv_files.h"
#include "framework/file_system.h"
#include "framework/gui/alerts.h"
#include "framework/gui/file_selection.h"
#include "framework/gui/gui.h"
#include "framework/paths.h"
#include "platform/files.h"
#include "tools/pluginstaller/package.h"
#include "tools/pluginstaller/tree_copy.h"

namespace rip {
namespace {

// Reads a package's list file, finds the RIP folders that it is meant for, and copies each source
// into each of them. The folders come from a list kept inside the package; if that can't be read,
// the operator picks one, which is stored for the next run. A failed copy is reported and
// remembered while the others go on. A folder passes as a RIP's when its last part is "DV" and it
// has an "Inputs" in it.
bool is_dv_folder(std::string folder) {
  FwFileStripTrailingSeparator(folder);
  platform::FileInfo info;
  return FwFileLeafname(folder) == "DV" &&
         platform::stat_path(folder + "/Inputs", info) == platform::Error::none;
}

class Installation {
 public:
  explicit Installation(bool (*has_display)()) : has_display_(has_display) {}

  bool run(const std::string& list_file) {
    std::string text;
    if (fwError error; FwCfgReadText(error, list_file, text) != FwCfgResult::ok) return fail(error);
    list_ = parse_package_list(text);
    if (fwError error; !FwFileCheckName(error, list_.folder, kNameAny)) {
      return fail(fwErrorSyntax, "File", list_file);
    }
    // The manifest's path is made by appending to this folder directly.
    FwFileEnsureTrailingSeparator(list_.folder);
    for (const std::string& rip : known_rips()) install_into(rip);
    return whole_;
  }

 private:
  bool fail(const std::string& message, FxAlertKind kind = FxAlertKind::stop) {
    std::fprintf(stderr, "pluginstaller: %s\n", FxTextToDisplay(message).c_str());
    if (has_display_()) FxAlertText(kind, message);
    // Only a failure of kind `stop` spoils the result; after a warning the installation can still
    // count as whole.
    if (kind == FxAlertKind::stop) whole_ = false;
    return false;
  }
  bool fail(const fwError& error) { return fail(FwErrorPrint(error)); }
  bool fail(const FwErrorKind& kind, const char* what, const std::string& name) {
    fwError error;
    FwErrorSet(error, kind, what, name);
    return fail(error);
  }

  // Empty when the operator has given up.
  std::string find_rip_folder() {
    FxSelectListDescriptor chooser;
    chooser.folder = true;
    chooser.path = list_.folder;
    chooser.title = "Select RIP DV folder";
    // Without a display the loop is skipped and the failure is reported at once. A wrong folder
    // brings a warning and the chooser again, and an empty selection ends it.
    while (has_display_()) {
      const std::vector<std::string> chosen = FxSelectListRun(chooser);
      if (chosen.empty()) break;
      if (is_dv_folder(chosen[0])) return chosen[0];
      fail("Selection is not a valid RIP DV folder.", FxAlertKind::warning);
    }
    fail("Unable to install plugin - cannot find RIP.");
    return {};
  }

  std::vector<std::string> known_rips() {
    const std::string manifest = list_.folder + ".manifest/", path = manifest + "dv_plug.txt";
    std::string text;
    // parse_rip_list reads every second line, which is why a new list is written below with one
    // more line after the folder.
    if (fwError error; FwCfgReadText(error, path, text) == FwCfgResult::ok)
      return parse_rip_list(text);
    const std::string chosen = find_rip_folder();
    if (chosen.empty()) return {};
    // A package that can't be written to is installed all the same, and asks again the next time.
    if (fwError error; !FwDirCreate(error, manifest, kDirMayExist) ||
                       FwCfgWriteText(error, path, chosen + "\nRIP\n") != FwCfgResult::ok) {
      fail(FwErrorPrint(error), FxAlertKind::warning);
    }
    return {chosen};
  }

  bool install(const std::string& rip, size_t index) {
    const std::string& source = list_.sources[index];
    // A list that ends with a source has one target too few: with three sources and two targets,
    // index 2 is refused here.
    if (index >= list_.targets.size()) return fail(fwErrorNonExistent, "Target folder of", source);
    const std::string name = installed_name(source, list_.targets[index]);
    // An empty name means that the copy would not stay inside the RIP's folder.
    if (name.empty()) return fail(fwErrorStringIllegalValue, "Target folder of", source);
    // The RIP itself looks in the folder of that name, whatever its case.
    std::string destination;
    platform::resolve_without_case(rip, name, destination);
    fwError error;
    return FwFileCopy(error, source, destination, {}, kCopyReplace) || fail(error);
  }

  // Where a RIP has gone, none is made up.
  void install_into(const std::string& rip) {
    // Counts as a failure, but the remaining RIPs still get their copies.
    if (!NativeFolderExists(rip)) return void(fail(fwErrorNonExistent, "Folder", rip));
    // The answers can be dropped, because fail() has already noted each failure in `whole_`.
    for (size_t i = 0; i < list_.sources.size(); ++i) install(rip, i);
  }

  bool (*has_display_)();
  PackageList list_;
  // Goes from true to false at the first failure and never back.
  bool whole_ = true;
};

}  // namespace

bool install_package(const std::string& list_file, bool (*has_display)()) {
  return Installation(has_display).run(list_file);
}

}  // namespace rip
