// The main window, and the state that its menus go by.
#include "app/shell/windows/main_window.h"

#include <utility>

#include "app/managers/media_config.h"
#include "app/shell/gui_timers.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/output/current_device.h"
#include "app/shell/preferences.h"
#include "app/shell/rip_configuration.h"
#include "app/shell/start_up.h"
#include "app/shell/windows/executive.h"
#include "app/shell/windows/input_controller.h"
#include "app/shell/windows/logo_windows.h"
#include "app/shell/windows/main_menus.h"
#include "app/shell/windows/media_windows.h"
#include "app/shell/windows/output_controller.h"
#include "app/shell/windows/shell_window.h"
#include "app/shell/windows/views.h"
#include "framework/gui/log.h"

namespace rip {
namespace {

// Makes the main window and gathers the state that its menus, buttons and indicators go by. Tool
// buttons have no commands of their own: each performs a menu item and is enabled by it.
// UpdateAllMenus is the central path, taking a fresh MenuState from the rest of the program and
// handing it to the menus, but only after the window exists and EnableMainMenus has been called.
// Text and busy flags may arrive earlier and are held in the globals here.
constexpr int32_t kFramePeriod = 800;
constexpr int kFrames = 8;
constexpr const char* kIndicators[] = {"inpm_busy", "interp_busy", "printer_busy"};

// Each stands for an item of the menus.
constexpr std::pair<std::string_view, std::string_view> kToolButtons[] = {
    {"print", "Print File..."},
    {"target", "Print Calibration..."},
    {"start", "Start Inputs..."},
    {"stop", "Start Inputs..."},
    {"setups", "Page Setup Manager..."},
    {"devices", "Device Manager..."},
    {"separations", "Separations Manager..."},
    {"colours", "Color Setup Manager..."},
    {"calibration", "Calibration Manager..."},
    {"cassettes", "Cassette Manager..."},
    {"inputs", "Input Controller..."},
    {"media", "Media Manager..."},
};

struct MainWindow : ShellWindow {
  MainWindow();
  // Built before the body of the constructor, which looks up items in it.
  MainMenus menus{*this};
  int frame = 0;
  bool was_minimised = false;
};

MainWindow* main_window = nullptr;
GuiTimer* frame_timer = nullptr;
int frames_held = 0;
std::string early_text;
bool is_busy[std::size(kIndicators)];
bool booted = false, locked = false;

MainWindow::MainWindow() : ShellWindow("main_window", {8, 32, 616, 400}) {
  for (const auto& [button, label] : kToolButtons) {
    FcMenuElement& item = menus.item(label);
    // Start and stop share one item, whose check means that inputs run. When it is checked, stop
    // can be pressed and start can't; when it is not, the other way round.
    const bool needs_inputs = button == "stop", is_switch = needs_inputs || button == "start";
    on_press(button, [&item] { FcMenuElementPerform(item); });
    enable_when(button, [=, &item] {
      return can_choose(item) && (!is_switch || item.checked == needs_inputs);
    });
  }
  for (size_t i = 0; i < std::size(kIndicators); ++i) {
    show_when(kIndicators[i], [i] { return is_busy[i]; });
    // Frames count from 0 and the names from 1, so "interp_busy" runs from "interp_busy_1" to
    // "interp_busy_8".
    show_text(kIndicators[i],
              [this, i] { return kIndicators[i] + ("_" + std::to_string(frame + 1)); });
  }
  show_text("device", [] { return shown_device(GetCurrentDeviceName()); });
  // Closing the window performs the Quit item, so both ways out follow the same path.
  on_close = [&quit = menus.item("Quit")] { FcMenuElementPerform(quit); };
}

// A desktop can't be forbidden to restore a window; it can only be minimised again. The other
// windows are shown anew, and so wait for this one.
void deny_restoring(MainWindow& window) {
  const bool is_minimised = window.placement.state == FxPlacement::kMinimised;
  // Nothing happens until the window is first minimised. From then on was_minimised stays true,
  // and each return to another state is answered by minimising again.
  if (is_minimised == window.was_minimised) return;
  window.was_minimised = true;
  window.show(false);
  window.placement.state = FxPlacement::kMinimised;
  window.show(true);
  // Works on a copy of the list, since dialogs are hidden and shown during the walk.
  for (FxDialogRecord* other : std::vector(FxOpenDialogs().begin(), FxOpenDialogs().end())) {
    if (other == &window || !FxDialogIsVisible(*other)) continue;
    FxDialogHide(*other);
    FxDialogShow(*other);
  }
}

bool AnimateBusyIndicators() {
  // Goes from 0 to 7 and back to 0; the refresh then fetches the indicators' new names.
  main_window->frame = (main_window->frame + 1) % kFrames;
  main_window->refresh();
  if (command_line.deny_maximise) deny_restoring(*main_window);
  return false;
}

// Asks for everything anew at each call, so nothing here can go stale. The field booted keeps its
// default of true, as the only caller returns early before booting.
MenuState current_state() {
  return {.sources = RunningJobSources(),
          .current = CurrentJobSource(),
          .stopping = StoppingJobSources(),
          .busy = GetOutputBusyCount() > 0,
          .locked = locked,
          .view = IsAnyViewOpen(),
          .preview = IsFullPreviewShown(),
          .page_buffering = PagesAreQueued(),
          .reduced = GetFeatureLevel() > 0,
          .can_print_file_when_outputting = rip_configuration.can_print_file_when_outputting,
          .manages_media = IsMediaManagedDevice(GetMenuDeviceName()),
          .hold_and_reprint = ui_preferences.hold_and_reprint,
          .input_controller = InputControllerShown(),
          .logo = IsLogoShown(),
          .media_monitor = IsMediaMonitorOpen(),
          .output_controller = IsThroughputWindowOpen(),
          .media_saving = IsMediaSavingWindowOpen()};
}

}  // namespace

void CreateMainWindow() {
  main_window = new MainWindow;
  main_window->show(true);
  // Minimised as it was left, it would start without a window in sight.
  if (!command_line.deny_maximise) FxDialogShow(*main_window);
  // The window has to be set by now, or the text would be added to early_text again instead of
  // reaching the log.
  ShowMonitorText(std::exchange(early_text, {}));
  StartGuiTimer(frame_timer, frames_held, kFramePeriod, AnimateBusyIndicators);
}

void EnableMainMenus() {
  // Only sets the flag; the menus change at the next UpdateAllMenus.
  booted = true;
}

void UpdateAllMenus() {
  // Until booting is done, the menus keep the state that their constructor gave them, with Quit
  // alone enabled among the items with rules.
  if (!main_window || !booted) return;
  // Its plug-in is asked for the options.
  if (GetOutputBusyCount() == 0) main_window->menus.show_device(GetMenuDeviceName());
  main_window->menus.update(current_state());
  main_window->refresh();
  UpdateExecutiveMenus();
}

void SetMenuLock(bool on) {
  locked = on;
  UpdateAllMenus();
}

void ShowMonitorText(std::string_view text) {
  if (main_window) return FxLogAppend((*main_window)["monitor"], text);
  early_text += text;
}

void SwitchBusyIndicator(BusyIndicator which, bool on) {
  // Only a real change is announced. The window is not touched, so this works before there is one.
  if (std::exchange(is_busy[int(which)], on) != on) ShellChanged(ShellChange::job_sources);
}

}  // namespace rip
