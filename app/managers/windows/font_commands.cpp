// The commands of the Fonts menu.
#include "app/managers/editing/font_jobs.h"
#include "app/managers/page_setup_manager.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/list_choice.h"
#include "framework/gui/file_selection.h"

namespace rip {
namespace {

Names chosen_fonts(ListChoice& list) {
  Names fonts;
  if (!RunListChoice(list)) return fonts;
  for (const int row : list.selected) fonts.push_back(list.items[size_t(row)]);
  return fonts;
}

}  // namespace

void InstallFonts() {
  static FxSelectListDescriptor chooser;
  chooser.title = "Install Fonts";
  chooser.ok_caption = "Install";
  chooser.multiple = true;
  const Names files = FxSelectListRun(chooser);
  if (files.empty()) return;
  chooser.path = files.back();
  QueueFontInstallation(files);
}

void ListFonts() {
  QueueFontList();
}

void ProofFonts() {
  static std::string page_setup = GetDefaultPageSetup();
  static bool long_format = false;
  bool wants_long = long_format;
  ListChoice list = {"Proof Highlighted Fonts", "Proof", InstalledFontNames(), true};
  list.long_format = &wants_long;
  list.input_label = "Page Setup:";
  list.entries = UsablePageSetups();
  list.input = row_of(list.entries, page_setup) < 0 ? "" : page_setup;
  list.accepts = [&] {
    return !list.input.empty() || (beep_and_alert("Select a Page Setup"), false);
  };
  const Names fonts = chosen_fonts(list);
  if (fonts.empty()) return;
  page_setup = list.input;
  long_format = wants_long;
  QueueFontProof(fonts, long_format, page_setup);
}

void DeleteFonts() {
  ListChoice list = {"Delete Highlighted Fonts", "Delete", InstalledFontNames(), true};
  const Names fonts = chosen_fonts(list);
  if (!fonts.empty()) QueueFontDeletion(fonts);
}

}  // namespace rip
