// The dialog kit: what an idle pump costs the interpreter, and what windows cost the operator.
// links: made_up_values rip_gui
#include <malloc.h>

#include <cstdlib>

#include "bench/bench.h"
#include "framework/control.h"
#include "framework/gui/gui.h"
#include "framework/gui/log.h"
#include "platform/clock.h"
#include "tests/tools/made_up_values.h"

namespace {

using namespace rip;

// Measures a dialog of generated controls with a log: opening and closing it, the memory this
// leaves in use, an idle pump, and appending to the log. Without a display, Qt draws offscreen.
// The dialog lives in a block of its own, so that it is destroyed before FxGuiShutdown.
FxLayout layout_of_fifty() {
  constexpr const char* kKinds[] = {"check", "integer", "text", "choice", "folder"};
  std::string text = "dialog \"Fifty\"\n ok\n cancel\n grid across 3\n";
  for (int line = 0; line < 48; line++) {
    text += std::string("  ") + kKinds[line % 5] + " c" + std::to_string(line) + " \"Label:\"\n";
  }
  FxLayout layout;
  std::string message;
  if (!FxLayoutParse(text + " log text\n", "fifty", layout, message)) FcControlFatal(message);
  return layout;
}

// Handling one event can queue others, so a single turn might not finish the painting or closing.
void settle() {
  for (int turn = 0; turn < 5; turn++) FxPumpMessage();
}

}  // namespace

int main() {
  if (!std::getenv("DISPLAY")) setenv("QT_QPA_PLATFORM", "offscreen", 0);
  setenv("QT_LOGGING_RULES", "*.warning=false", 0);
  FpControlInit({.caption = "bench", .poll = [](bool, bool) { return false; }});
  if (!FxGuiInit()) return 1;
  {
    FxDialogRecord dialog(layout_of_fifty());
    make_up_values(dialog);
    const auto open_and_close = [&] {
      FxDialogShow(dialog);
      settle();
      FxDialogCloseModeless(dialog);
      settle();
    };
    // The first opening is left out of the timing.
    open_and_close();
    bench("dialog of 50 controls, opened, painted and closed", 1, open_and_close);
    if (!RUNNING_ON_VALGRIND) {
      // Fifty rounds come first, so that what is allocated once and kept doesn't count as growth.
      for (int time = 0; time < 50; time++) open_and_close();
      const size_t before = mallinfo2().uordblks;
      for (int time = 0; time < 1000; time++) open_and_close();
      // Subtracted as doubles, because memory in use may also have shrunk and a size_t would wrap.
      bench_value("memory kept after 1,000 of them",
                  (double(mallinfo2().uordblks) - double(before)) / 1024, "KB");
    }

    FxDialogShow(dialog);
    for (int turn = 0; turn < 100; turn++) {  // until the window has been painted and activated
      FxPumpMessage();
      platform::sleep_milliseconds(20);
    }
    bench("pump with nothing waiting", 100, [] {
      for (int time = 0; time < 100; time++) FxPumpMessage();
    });
    // Each run includes ten pumps, whose cost is spread over the 2000 lines.
    bench("line of a log, 200 between two pumps", 2000, [&] {
      for (int line = 1; line <= 2000; line++) {
        FxLogAppend(dialog["text"], "%%[ Warning: a line of some forty characters ]%%\n");
        if (line % 200 == 0) FxPumpMessage();
      }
    });
  }
  FxGuiShutdown();
}
