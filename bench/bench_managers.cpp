// The managers' windows in a large shop: how soon they are there, and what they leave behind.
// links: rip_manager_windows
#include <malloc.h>

#include "app/managers/editing/page_setup_edit.h"
#include "app/managers/page_setup_manager.h"
#include "app/managers/windows/commands.h"
#include "app/shell/operator_side.h"
#include "app/shell/start_up.h"
#include "bench/bench.h"
#include "framework/config/config_files.h"
#include "framework/gui/dialog.h"
#include "framework/gui/gui.h"
#include "tests/server/server.h"

namespace {

using namespace rip;

// Runs at the start of every modal dialog, as StartShell's windows would otherwise wait for a
// user. Five pumps of the message loop let the window paint itself, then the innermost dialog ends
// with result 0. The list of open dialogs must not be empty here.
void paint_and_cancel() {
  for (int turn = 0; turn < 5; turn++) FxPumpMessage();
  FxDialogEnd(*FxOpenDialogs().back(), 0);
}

// Must run before StartShell, so that the shell finds the folders already full. fs::remove takes
// away a link or an empty folder but never the contents of a full one.
void fill(Server& shop) {
  fs::remove(shop.dv / "fonts");
  fs::create_directories(shop.dv / "fonts");
  fs::create_directories(shop.dv / "Config/Page Setups");
  shop.dv.write("fonts/Courier", "");
  // Starts at 1 because Courier is the first font: 1 + 1999 makes the 2,000 of the row below.
  for (int font = 1; font < 2000; font++) shop.dv.write("fonts/Font-" + std::to_string(font), "");
  const std::string setup = shop.dv.read("Config/Factory Settings/Page Setups/Plates");
  for (int copy = 0; copy < 500; copy++) {
    shop.dv.write("Config/Page Setups/S" + std::to_string(copy), setup);
  }
}

}  // namespace

int main() {
  if (!std::getenv("DISPLAY")) setenv("QT_QPA_PLATFORM", "offscreen", 0);
  setenv("QT_LOGGING_RULES", "*.warning=false", 0);
  Server shop;
  fill(shop);
  setenv("RIP_DV", shop.dv.path().c_str(), 1);
  operator_side.show_monitor_text = [](std::string_view) {};
  StartShell({}, kCfgRipserver);
  if (!FxGuiInit({.modal_begin = paint_and_cancel})) return 1;
  DoDeviceManager();  // the first window loads the fonts of the desktop

  bench("Page Setup Manager, 500 page setups still to be read", 1, [] {
    // Setting each entry back to unverified makes the window read the setups again. The next row
    // leaves the states alone and so shows the cost without that reading.
    for (PageSetupEntry& entry : page_setup_manager.entries) entry.state = kConfigUnverified;
    OpenPageSetupManager();
  });
  bench("Page Setup Manager again", 1, OpenPageSetupManager);
  bench("Delete Fonts, 2,000 fonts", 1, DeleteFonts);
  PageSetupEdit edit(page_setup_manager.entries.front().setup, {});
  // Two changes for each call, hence the count of 2. Ending on TIFF makes the first choice of a
  // repeated call a real change again.
  bench("another device in a page setup", 2, [&] {
    edit.choose_device("Preview");
    edit.choose_device("TIFF");
  });
  if (!RUNNING_ON_VALGRIND) {
    const auto open_each = [](int times) {
      for (int time = 0; time < times; time++) {
        OpenPageSetupManager(), DoSeparationsManager(), OpenCalibrationManager(),
            DoColorSetupManager();
      }
    };
    // These rounds come before the first reading, so that what is allocated once and kept is not
    // counted as growth.
    open_each(10);
    const size_t before = mallinfo2().uordblks;
    open_each(250);
    // 250 rounds of four windows are the 1,000 openings. Both readings become double before the
    // subtraction, since an unsigned difference would wrap if less were in use afterwards.
    bench_value("memory kept after 1,000 openings",
                (double(mallinfo2().uordblks) - double(before)) / 1024, "KB");
  }
  FxGuiShutdown();
}
