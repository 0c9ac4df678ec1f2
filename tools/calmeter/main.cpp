// calmeter: with windows when it is started without arguments.
#include <cstdio>
#include <vector>

#include "framework/config/config_files.h"
#include "framework/control.h"
#include "framework/file_system.h"
#include "framework/gui/alerts.h"
#include "framework/gui/gui.h"
#include "framework/gui/menus.h"
#include "framework/locale.h"
#include "platform/ending.h"
#include "tools/calmeter/command_line.h"
#include "tools/calmeter/operator.h"
#include "tools/calmeter/windows.h"

namespace rip {
namespace {

// A signal only asks: the instrument must be left in order, however long that takes.
constexpr unsigned kGraceMilliseconds = 24 * 60 * 60 * 1000;

void say(FxAlertKind kind, const std::string& text) {
  // Without windows, as in a run with switches or before FxGuiInit has succeeded, the text goes to
  // stderr.
  if (FxGuiIsInitialised()) return FxAlertText(kind, text);
  std::fprintf(stderr, "calmeter: %s\n", text.c_str());
}

[[noreturn]] void end_fatally(const std::string& text) {
  say(FxAlertKind::stop, text);
  platform::end_process(-1);
}

// Also under a dialog.
bool leave_on_signal(bool, bool) {
  // Without a main window there is no menu to quit; a run with switches notices the request in
  // CommandLine::goes_on instead.
  if (platform::stop_requested() && FxGetMainWindow()) FcMenuQuit();
  return false;
}

int run(const std::vector<std::string>& arguments) {
  if (FwAppDir().empty()) {
    // With switches the exit code alone tells of it.
    if (arguments.empty()) say(FxAlertKind::stop, "Couldn't find initial directory");
    return static_cast<int>(Failure::program_folder);
  }
  const std::string folder = FwAppDir() + "calmeter.d/";
  // Comes before FxGuiInit, so that switches work where there is no display.
  if (!arguments.empty()) return run_calmeter_switches(arguments, folder);
  if (!FxGuiInit()) {
    say(FxAlertKind::stop, "Error initialising calmeter");
    say(FxAlertKind::stop, "there is no display; with switches it needs none");
    return static_cast<int>(Failure::initialisation);
  }
  run_calmeter_windows(folder);
  FxGuiShutdown();
  return 0;
}

}  // namespace
}  // namespace rip

int main(int count, char** arguments) {
  using namespace rip;
  // Comes first, so that the handlers are in place when the calls below run into trouble.
  FpControlInit({.caption = "Calmeter",
                 .fatal = end_fatally,
                 .warning = [](const std::string& text) { say(FxAlertKind::warning, text); },
                 .poll = leave_on_signal});
  FcFileInit();
  FpLocaleInit();
  FwCfgInit("", kCfgCalmeter);
  // Set up before the run, so that a signal during a measurement becomes a request that goes_on
  // can answer.
  platform::take_stop_signals(kGraceMilliseconds);
  // The program's own name is left out, so an empty list means windows.
  return run({arguments + 1, arguments + count});
}
