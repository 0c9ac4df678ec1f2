// The main menus in each state that their rules know.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <set>

#include "app/shell/windows/main_menus.h"
#include "framework/control.h"
#include "tests/tools/driver.h"

namespace rip {
namespace {

// Each item as the driver writes it, by its menu's and its own first letters.
std::set<std::string> entries(const FcMenuElement& bar) {
  std::set<std::string> all;
  for (const auto& menu : bar.children) {
    for (const auto& item : menu->children) {
      const uint32_t flags = FcMenuEffectiveFlags(*item);
      if (item->label.empty() || is_edit_command(item->kind)) continue;
      const char* mark = flags & kFxHidden ? "-" : flags & kFxDisabled ? "(" : "";
      const std::string key = item->accelerator.key == "." ? "." : "";
      all.insert(mark + std::string(item->checked ? "+" : "") + menu->label.substr(0, 1) + ":" +
                 item->label.substr(0, 9) + key);
    }
  }
  return all;
}

std::string changed(const std::set<std::string>& from, const std::set<std::string>& to) {
  std::string text;
  for (const std::string& entry : to) text += from.contains(entry) ? "" : entry + "|";
  return text;
}

void go_through_states() {
  FpControlInit({.caption = "test"});
  start_test_gui();
  FxDialogRecord window("view");
  MainMenus menus(window);
  for (const std::string& entry : entries(*window.menu_bar)) {
    EXPECT_TRUE(entry[0] == '(' || entry[0] == '-' || entry == "C:Quit" || entry[0] == '+')
        << entry;
  }
  auto look = [&](const MenuState& state) {
    menus.update(state);
    return entries(*window.menu_bar);
  };
  const auto idle = look({}), inputs = look({.sources = 1}), files = look({.sources = 2});
  std::string unusual;
  for (const std::string& entry : idle) unusual += entry[1] == ':' ? "" : entry + "|";

  const std::string
      kSetUp = "(C:Color Ren|(C:Color Set|(C:Configure|",
      kFonts = "(F:Delete Fo|(F:Install F|(F:List Font|(F:Proof Fon|(O:Calibrati|(O:Print Cal|";
  const std::string kRunning = kSetUp +
                               "(C:Device Ma|(C:Executive|(C:Export Co|(C:Install I|"
                               "(C:Language.|(C:Page Setu|(C:Separatio|(C:Uninstall|";
  auto without_set_up = [&](std::string text) {
    for (const std::string& all : {kRunning, kFonts}) {
      for (size_t at = 0; at < all.size(); at += 13) {
        const size_t found = text.find(all.substr(at, 13));
        found == text.npos ? void(text += "!" + all.substr(at, 13)) : void(text.erase(found, 13));
      }
    }
    return text;
  };
  const std::pair<std::string, std::string> cases[] = {
      {unusual,
       "(N:Select Ca|+C:RIP Monit|-I:Abort Inp|-I:Kill Curr|-I:Stop Inpu|-O:Hold and |"
       "-P:Abort Pri|-P:Kill Curr|-P:Stop Prin|"},
      {without_set_up(changed(idle, inputs)),
       "(I:Abort Inp|(I:Kill Curr|+C:Start Inp|I:Stop Inpu|"},
      {without_set_up(changed(idle, files)), "(P:Abort Pri|(P:Kill Curr|(P:Stop Prin|"},
      {changed(inputs, look({.sources = 1, .current = 1})), "I:Abort Inp|I:Kill Curr.|"},
      {changed(inputs, look({.sources = 1, .current = 1, .view = true, .preview = true})), ""},
      {changed(inputs, look({.sources = 1, .current = 1, .stopping = 1})),
       "(+C:Start Inp|(+I:Stop Inpu|I:Abort Inp|I:Kill Curr.|"},
      {changed(files, look({.sources = 2, .current = 2})), "P:Abort Pri|P:Kill Curr.|P:Stop Prin|"},
      {changed(files, look({.sources = 2, .current = 2, .preview = true})), "P:Stop Prin|"},
      {changed(files, look({.sources = 2, .current = 2, .stopping = 2})),
       "(+P:Stop Prin|P:Abort Pri|P:Kill Curr.|"},
      {without_set_up(changed(idle, look({.sources = 4}))),
       "(+C:Executive|(C:Print Fil|(C:Start Inp|!(C:Executive|"},
      {changed(idle, look({.busy = true})),
       "(C:Configure|(C:Device Ma|(C:Install I|(C:Language.|(C:Separatio|(C:Uninstall|(N:Select "
       "De|"},
      {changed(look({.busy = true}), look({.busy = true, .can_print_file_when_outputting = false})),
       "(C:Print Fil|"},
      {changed(idle, look({.locked = true})),
       kSetUp + "(C:Export Co|(C:Install I|(C:Language.|(C:Page Setu|(C:Quit|(C:Uninstall|" +
           kFonts},
      {changed(idle, look({.view = true})), "(C:Configure|(C:Language.|"},
      {changed(idle, look({.page_buffering = false, .hold_and_reprint = true})),
       "+O:Hold and |-O:Output Co|"},
      {changed(idle, look({.page_buffering = false, .reduced = true})),
       "-C:Executive|-N:Select Ca|-N:Select De|-O:Cassette |-O:Media Man|-O:Media Mon|-O:Output "
       "Co|"},
      {changed(idle, look({.manages_media = true,
                           .input_controller = true,
                           .logo = true,
                           .media_monitor = true,
                           .output_controller = true,
                           .media_saving = true})),
       "+C:Input Con|+C:Logo|+O:Media Mon|+O:Media Sav|+O:Output Co|N:Select Ca|"},
  };
  for (const auto& [found, expected] : cases) EXPECT_EQ(found, expected);
  menus.show_device("Film, 70 cm");
  EXPECT_EQ(window.menu_bar->children[2]->label, "Film, 70 cm");
  std::fflush(nullptr);
  _exit(testing::Test::HasFailure());
}

// In a process of its own, since the other tests fork, which the toolkit does not survive.
TEST(Menus, FollowEveryState) {
  std::fflush(nullptr);
  const pid_t child = fork();
  if (child == 0) go_through_states();
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace rip
