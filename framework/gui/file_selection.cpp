// Runs the toolkit's file chooser until it gives names that will do.
#include "framework/gui/file_selection.h"

#include <algorithm>

#include "framework/data_folders.h"
#include "framework/dv_paths.h"
#include "framework/file_system.h"
#include "framework/gui/alerts.h"
#include "framework/gui/toolkit.h"
#include "framework/paths.h"

namespace rip {
namespace {

enum class Found { nothing, file, folder };

Found look_for(const std::string& name) {
  fwError error;
  FpFileInfo info;
  if (!FwFileGetInfo(error, name, info)) return Found::nothing;
  return info.kind == FpFileInfo::kFolder ? Found::folder : Found::file;
}

// The nearest folder that exists.
std::string starting_folder(std::string path) {
  if (path.empty()) return path;
  path = NativeFolderOfSetting(path);
  // A program without an interpreter has never said where the data folder is.
  if (!FwFileIsAbsolute(path)) path = FwFindDvFolder() + path;
  while (!path.empty() && look_for(path) != Found::folder) {
    if (!FwFileStripTrailingSeparator(path)) path.resize(FwFileParent(path).size());
    if (FwFileIsVolume(path)) break;
  }
  return path;
}

bool refuse(std::string_view message, std::string_view name = {}) {
  FxAlertText(FxAlertKind::warning,
              name.empty() ? message : FwFormat(FormatMode::translate, message, name));
  return false;
}

// False after a message, when the operator is to choose again.
bool check_names(const FxSelectListDescriptor& request, std::vector<std::string>& names) {
  const bool several = names.size() > 1;
  if (several && !request.multiple) return refuse("Only one file may be selected.");
  std::vector<std::string> kept;
  for (std::string& name : names) {
    const Found found = look_for(name);
    if (found == Found::folder && !request.folder) {
      return refuse("Input directory is not on its own.");
    }
    if (found == Found::nothing && request.must_exist) {
      if (!several) return refuse("The file %s does not exist.", name);
      refuse("The non-existent file %s is ignored.", name);
      continue;
    }
    if (request.folder) FwFileEnsureTrailingSeparator(name);
    kept.push_back(std::move(name));
  }
  names = std::move(kept);
  return !names.empty();
}

std::vector<std::string> choose_once(FxSelectListDescriptor& request) {
  if (!FxGuiIsInitialised()) return {};
  const std::unique_ptr<FxChooserView> chooser = gui_toolkit()->make_chooser(request);
  wait_modally(0, [&] { return chooser->is_open(); });
  std::vector<std::string> names = chooser->names();
  if (names.empty()) return {};
  request.filter_index = chooser->filter_index();
  if (const int row = chooser->extra_row(); row >= 0) {
    request.extra_text = request.extra_entries[size_t(row)];
  }
  return names;
}

}  // namespace

std::vector<std::string> FxSelectListRun(FxSelectListDescriptor& descriptor) {
  FxSelectListDescriptor request = descriptor;
  for (;;) {
    request.path = starting_folder(request.path);
    std::vector<std::string> names = choose_once(request);
    if (names.empty()) return {};
    request.path = FwFileParent(names[0]);
    if (!check_names(request, names)) continue;
    descriptor.filter_index = request.filter_index;
    descriptor.extra_text = request.extra_text;
    return names;
  }
}

}  // namespace rip
