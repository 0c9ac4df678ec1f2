// A running kit whose beeps, warnings and polls are counted.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "framework/control.h"
#include "framework/file_system.h"
#include "framework/gui/dialog.h"
#include "framework/locale.h"
#include "framework/messages.h"
#include "tests/platform/test_folder.h"
#include "tests/tools/driver.h"

namespace rip {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// A text that does not parse goes to FcControlFatal with the parser's message, so a slip in a
// test's own notation shows up there and not as an odd dialog.
inline FxLayout layout_of(std::string_view text) {
  FxLayout layout;
  std::string message;
  if (!FxLayoutParse(text, "test", layout, message)) FcControlFatal(message);
  return layout;
}

class GuiTest : public testing::Test {
 protected:
  GuiTest() {
    // The counters are static so that callbacks without captures can reach them. They outlast each
    // test and must start afresh here.
    beeps = polls = 0;
    warnings.clear();
    FpControlInit({.caption = "Product",
                   .warning = [](const std::string& text) { warnings += text; },
                   .poll = [](bool, bool) { return ++polls < 0; }});
    FcFileInit();
    // Counting up and comparing with zero yields false: the beep is counted and then refused, as
    // poll above counts and returns false.
    start_test_gui({.may_beep = [] { return ++beeps < 0; }});
  }
  ~GuiTest() override {
    FxGuiShutdown();
    set_window_position_files({});
    fwError not_loaded;
    static_cast<void>(FwMessageFileUnload(not_loaded, folder / "DEU"));
    // The environment belongs to the whole process, so a test that spoke German must hand ENU back
    // to the next one.
    if (setenv("LANG", "ENU", 1) == 0) FpLocaleInit();
    // A warning that is still here fails the test, whatever else the test checked.
    EXPECT_EQ(warnings, "");
  }

  static int run_modal(FxDialogRecord& dialog, const std::function<void(Driver&)>& script) {
    drive([&] { FxDialogRunModal(dialog); }, script);
    return dialog.result;
  }
  static void show(FxDialogRecord& dialog, const std::function<void(Driver&)>& script) {
    drive([&] { FxDialogShow(dialog); }, script);
  }

  // German numbers, and these texts in pairs.
  void speak_german(const std::vector<std::pair<std::string, std::string>>& texts) {
    // The header names the marks, US: and DE:, that stand before the two texts of each pair.
    std::string file = "[Header]\nLocale=DEU\nUS Text=US:\nLocal Text=DE:\nend\n[Fixed Strings]\n";
    for (const auto& [us, local] : texts) file += "US:\n" + us + "\nDE:\n" + local + "\n";
    folder.write("DEU", file + "US:\nend\n[Message Templates]\nUS:\nend\n");
    setenv("LANG", "DEU", 1);
    FpLocaleInit();
    fwError error;
    EXPECT_TRUE(FwMessageFileLoad(error, folder / "DEU"));
  }

  static inline int beeps = 0, polls = 0;
  static inline std::string warnings;
  TestFolder folder;
};

}  // namespace rip
