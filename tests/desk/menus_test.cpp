// The main menus in each state that their rules know.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <set>
#include <string_view>

#include "app/shell/windows/main_menus.h"
#include "framework/control.h"
#include "tests/tools/driver.h"

namespace rip {
namespace {

using Labels = std::set<std::string>;

// Each item as "Menu: Item", behind "-" when it is hidden, "(" when disabled, and "+" when checked.
Labels labels_of(const FcMenuElement& bar) {
  Labels all;
  for (const auto& menu : bar.children) {
    for (const auto& item : menu->children) {
      // Hidden wins over disabled: an item with both flags is marked "-" alone.
      const uint32_t flags = FcMenuEffectiveFlags(*item);
      // Items without a label and edit commands are left out, so no case below has to list them.
      if (item->label.empty() || is_edit_command(item->kind)) continue;
      const char* mark = flags & kFxHidden ? "-" : flags & kFxDisabled ? "(" : "";
      // The shortcut is part of the label, so an item that only gains or loses it still counts as
      // changed.
      const char* key = item->accelerator.key == "." ? " (A-.)" : "";
      all.insert(mark + std::string(item->checked ? "+" : "") + menu->label + ": " + item->label +
                 key);
    }
  }
  return all;
}

// The mark comes first, so one character decides. An empty label gives '\0' there, which is not
// among the marks.
bool is_marked(const std::string& label) {
  return std::string_view("-(+").find(label[0]) != std::string_view::npos;
}

// Works one way only: it gives the labels that are new in `to`, in their new form. When "(Print
// File: Kill Current Job" becomes "Print File: Kill Current Job (A-.)", only the second is
// returned. An item that disappears altogether is not reported.
Labels changed(const Labels& from, Labels to) {
  for (const std::string& label : from) to.erase(label);
  return to;
}

Labels merged(Labels labels, const Labels& others) {
  labels.insert(others.begin(), others.end());
  return labels;
}

// Does not return: it ends its process with the test's result as the exit status. An expectation
// that fails in here therefore reaches the parent only through that status.
void go_through_states() {
  FpControlInit({.caption = "test"});
  start_test_gui();
  FxDialogRecord window("view");
  MainMenus menus(window);
  // Before the first update each item must be disabled, hidden or checked, so that nothing but
  // Quit can be chosen by then.
  for (const std::string& label : labels_of(*window.menu_bar)) {
    EXPECT_TRUE(is_marked(label) || label == "Corvel RIP: Quit") << label;
  }
  // One set of menus goes through all the states. A field left out of the state has its default
  // again and does not stay as the previous call set it.
  auto look = [&](const MenuState& state) {
    menus.update(state);
    return labels_of(*window.menu_bar);
  };
  // The three baselines for the cases. By the labels they change, source 1 belongs to the Input
  // Queue menu, 2 to the Print File menu and 4 to the Executive.
  const auto idle = look({}), inputs = look({.sources = 1}), files = look({.sources = 2});
  Labels unusual = idle;
  // What remains of the idle state is only its marked items. Plain enabled ones are not listed in
  // the first case.
  std::erase_if(unusual, [](const std::string& label) { return !is_marked(label); });

  const Labels kSetUp = {"(Color: Color Rendering Intent Manager...",
                         "(Color: Color Setup Manager...", "(Corvel RIP: Configure RIP..."},
               kFonts = {"(Fonts: Delete Fonts...",
                         "(Fonts: Install Fonts...",
                         "(Fonts: List Fonts",
                         "(Fonts: Proof Fonts...",
                         "(Output: Calibration Manager...",
                         "(Output: Print Calibration..."};
  // Disabled in each case with a source and no other state, together with the fonts. Kept apart so
  // that those cases list only what is particular to them.
  const Labels kRunning =
      merged(kSetUp, {"(Corvel RIP: Device Manager...", "(Corvel RIP: Executive",
                      "(Color: Export Color Setup...", "(Color: Install ICC Profile...",
                      "(Corvel RIP: Language...", "(Corvel RIP: Page Setup Manager...",
                      "(Color: Separations Manager...", "(Color: Uninstall ICC Profiles..."});
  // Takes the usual disabled labels out of a difference. One that was expected but is not there
  // comes back behind "!", so that it cannot go unnoticed. With source 4 the Executive is checked
  // as well, "(+Corvel RIP: Executive", so the plain "(Corvel RIP: Executive" is missing and the
  // case expects "!(Corvel RIP: Executive".
  auto without_set_up = [&](Labels labels) {
    for (const std::string& label : merged(kRunning, kFonts)) {
      if (!labels.erase(label)) labels.insert("!" + label);
    }
    return labels;
  };
  // Each pair holds the labels found and the labels expected, mostly as a difference from idle,
  // inputs or files. An item that stays as it was in the baseline is not listed, so an empty set
  // means that the state changes nothing: a current input job with view and preview looks like
  // inputs without a job.
  const std::pair<Labels, Labels> cases[] = {
      {unusual,
       {"(No Device: Select Cassette...", "+Corvel RIP: RIP Monitor",
        "-Input Queue: Abort Input Queue", "-Input Queue: Kill Current Job",
        "-Input Queue: Stop Input Queue", "-Output: Hold and Reprint",
        "-Print File: Abort Printing File", "-Print File: Kill Current Job",
        "-Print File: Stop Printing File"}},
      {without_set_up(changed(idle, inputs)),
       {"(Input Queue: Abort Input Queue", "(Input Queue: Kill Current Job",
        "+Corvel RIP: Start Inputs...", "Input Queue: Stop Input Queue"}},
      {without_set_up(changed(idle, files)),
       {"(Print File: Abort Printing File", "(Print File: Kill Current Job",
        "(Print File: Stop Printing File"}},
      {changed(inputs, look({.sources = 1, .current = 1})),
       {"Input Queue: Abort Input Queue", "Input Queue: Kill Current Job (A-.)"}},
      {changed(inputs, look({.sources = 1, .current = 1, .view = true, .preview = true})), {}},
      {changed(inputs, look({.sources = 1, .current = 1, .stopping = 1})),
       {"(+Corvel RIP: Start Inputs...", "(+Input Queue: Stop Input Queue",
        "Input Queue: Abort Input Queue", "Input Queue: Kill Current Job (A-.)"}},
      {changed(files, look({.sources = 2, .current = 2})),
       {"Print File: Abort Printing File", "Print File: Kill Current Job (A-.)",
        "Print File: Stop Printing File"}},
      {changed(files, look({.sources = 2, .current = 2, .preview = true})),
       {"Print File: Stop Printing File"}},
      {changed(files, look({.sources = 2, .current = 2, .stopping = 2})),
       {"(+Print File: Stop Printing File", "Print File: Abort Printing File",
        "Print File: Kill Current Job (A-.)"}},
      {without_set_up(changed(idle, look({.sources = 4}))),
       {"(+Corvel RIP: Executive", "(Corvel RIP: Print File...", "(Corvel RIP: Start Inputs...",
        "!(Corvel RIP: Executive"}},
      {changed(idle, look({.busy = true})),
       {"(Corvel RIP: Configure RIP...", "(Corvel RIP: Device Manager...",
        "(Color: Install ICC Profile...", "(Corvel RIP: Language...",
        "(Color: Separations Manager...", "(Color: Uninstall ICC Profiles...",
        "(No Device: Select Device..."}},
      {changed(look({.busy = true}), look({.busy = true, .can_print_file_when_outputting = false})),
       {"(Corvel RIP: Print File..."}},
      {changed(idle, look({.locked = true})),
       merged(merged(kSetUp, kFonts),
              {"(Color: Export Color Setup...", "(Color: Install ICC Profile...",
               "(Corvel RIP: Language...", "(Corvel RIP: Page Setup Manager...",
               "(Corvel RIP: Quit", "(Color: Uninstall ICC Profiles..."})},
      {changed(idle, look({.view = true})),
       {"(Corvel RIP: Configure RIP...", "(Corvel RIP: Language..."}},
      {changed(idle, look({.page_buffering = false, .hold_and_reprint = true})),
       {"+Output: Hold and Reprint", "-Output: Output Controller"}},
      {changed(idle, look({.page_buffering = false, .reduced = true})),
       {"-Corvel RIP: Executive", "-No Device: Select Cassette...", "-No Device: Select Device...",
        "-Output: Cassette Manager...", "-Output: Media Manager...", "-Output: Media Monitor",
        "-Output: Output Controller"}},
      {changed(idle, look({.manages_media = true,
                           .input_controller = true,
                           .logo = true,
                           .media_monitor = true,
                           .output_controller = true,
                           .media_saving = true})),
       {"+Corvel RIP: Input Controller...", "+Corvel RIP: Logo", "+Output: Media Monitor",
        "+Output: Media Saving", "+Output: Output Controller", "No Device: Select Cassette..."}},
  };
  // A case that fails does not stop the rest, so one run shows each state that is wrong.
  for (const auto& [found, expected] : cases) EXPECT_EQ(found, expected);
  // The third menu is titled by the device, and was "No Device" in all the cases above.
  menus.show_device("Film, 70 cm");
  EXPECT_EQ(window.menu_bar->children[2]->label, "Film, 70 cm");
  // _exit does not flush the standard streams, so the messages of failed expectations would be
  // lost without this.
  std::fflush(nullptr);
  _exit(testing::Test::HasFailure());
}

// In a process of its own, since the other tests fork, which the toolkit does not survive.
TEST(Menus, FollowEveryState) {
  // Text still in the buffer would be copied into the child and printed twice.
  std::fflush(nullptr);
  const pid_t child = fork();
  // The child does not come back from this call, so only the parent goes on to wait.
  if (child == 0) go_through_states();
  // Starts as a failure, so that a fork or a wait that does not work cannot pass. A child killed
  // by a signal also gives a status other than 0.
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace rip
