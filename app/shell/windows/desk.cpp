// The windows come up with the shell, follow its changes and go with it.
//
// The shell tells of a change from wherever it is, often many times a second. That only leaves a
// mark; the windows are brought up to date before the operator's next action is handled, and by a
// timer of their own, which also runs under a dialog.
#include "app/shell/windows/desk.h"

#include <cstdio>
#include <utility>

#include "app/managers/icc_installation.h"
#include "app/shell/gui_timers.h"
#include "app/shell/heartbeat.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/operator_side.h"
#include "app/shell/preferences.h"
#include "app/shell/progress_slots.h"
#include "app/shell/rip_configuration.h"
#include "app/shell/shutdown.h"
#include "app/shell/windows/dials.h"
#include "app/shell/windows/executive.h"
#include "app/shell/windows/input_controller.h"
#include "app/shell/windows/language_dialog.h"
#include "app/shell/windows/logo_windows.h"
#include "app/shell/windows/main_window.h"
#include "app/shell/windows/media_windows.h"
#include "app/shell/windows/output_controller.h"
#include "app/shell/windows/page_info_dialog.h"
#include "app/shell/windows/shell_window.h"
#include "app/shell/windows/views.h"
#include "core/interp/job_timer.h"
#include "framework/dv_paths.h"
#include "framework/gui/alerts.h"
#include "framework/gui/gui.h"
#include "platform/ending.h"

namespace rip {
namespace {

constexpr int32_t kChangesPeriod = 200, kSecond = 1000;

GuiTimer *changes_timer = nullptr, *second_timer = nullptr;
int updates_held = 0;
unsigned changes = 0;
bool windows_are_up = false, starts_inputs = false;

constexpr unsigned bit(ShellChange what) {
  return 1u << int(what);
}

void note_change(ShellChange what) {
  changes |= bit(what);
  if (what == ShellChange::output_status) NoteOutputStatus();
}

bool show_changes() {
  using enum ShellChange;
  if (!windows_are_up || !changes) return false;
  const unsigned changed = std::exchange(changes, 0);
  if (changed & (bit(queues) | bit(output_status) | bit(output_busy) | bit(configuration))) {
    UpdateThroughputWindow();
  }
  if (changed & (bit(media) | bit(current_device))) UpdateMediaMonitor();
  if (changed & (bit(flats) | bit(queues))) UpdateMediaSavingWindow();
  if (changed & bit(channels)) UpdateInputController();
  UpdateAllMenus();
  return false;
}

bool each_second() {
  TickThroughputWindow();
  UpdateInputController();
  // The interpreter, which otherwise moves the dials, stands still.
  if (FxModalDepth() > 0) {
    ProgressTick();
  } else if (IsPreviewViewOpen() || IsReductionRunning()) {
    ProgressTickOpening(kReductionDial);  // those of the job would come up over the page
  }
  return false;
}

bool pump() {
  if (FcControlIsPumping()) return false;
  show_changes();
  ReportViewErrors();
  return FcControlPumpMessages();
}

void start_kit() {
  if (FxGuiInit({.icon = "DVIcon",
                 .may_beep = [] { return !rip_configuration.options.disable_sounds; },
                 .warnings_off = [] { return bool(ui_preferences.disable_warnings); },
                 .modal_begin = job_timer_hold,
                 .modal_end = job_timer_release,
                 .modal_sleep = SleepUnderDialog,
                 .display_lost = [] { fatal_exit(); }})) {
    return;
  }
  std::fputs("riphost: there is no display; ripserver is the RIP that needs none\n", stderr);
  platform::end_process(1);
}

// An alert would hold up the jobs, and on a full disk again every half minute.
void report_positions(const fwError& error, std::string_view doing) {
  ReportFwError(kToMonitor, error, doing);
}

void find_window_positions() {
  set_window_position_files({DvFolder() + "Config/WindowPositions",
                             DvFolder() + "Config/Factory Settings/WindowPositions",
                             report_positions});
}

void BringUpWindows() {
  windows_are_up = true;
  HideStartupScreen();
  EnableMainMenus();
  ShowMediaMonitor();
  ShowInputControllerAtStartup();
  ShowThroughputWindow();
  ShowMediaSavingWindow();
  StartGuiTimer(changes_timer, updates_held, kChangesPeriod, show_changes);
  StartGuiTimer(second_timer, updates_held, kSecond, each_second);
  changes = ~0u;
  // Flats may have started their own source by now; the others have nothing to go on with.
  general_preferences.startup_queues = starts_inputs ? int32_t{kChannelSource} : 0;
}

void CloseWindows() {
  windows_are_up = false;
  StopGuiTimer(changes_timer);
  StopGuiTimer(second_timer);
  CloseViews();
  CloseMediaMonitor();
}

void reached(ShellStage stage) {
  switch (stage) {
    case ShellStage::framework_ready:
      return start_kit();
    case ShellStage::messages_loaded:
      return find_window_positions();
    case ShellStage::preferences_read:
      return SelectUiLanguage();
    case ShellStage::configuration_read:
      find_window_positions();  // anew: a reset may have deleted them
      starts_inputs = general_preferences.startup_queues & kChannelSource;
      CreateMainWindow();
      return ShowStartupScreen();
    case ShellStage::managers_created:
      host_services.preview_page = [](const std::string& file) { return PreviewPage(file), true; };
      RegisterExecutiveDevice();
      return void(RunGuiTimers());
    case ShellStage::boot_job:
      return;
    case ShellStage::booted:
      return BringUpWindows();
    case ShellStage::closing:
      return CloseWindows();
    case ShellStage::closed:
      return FxGuiShutdown();
  }
}

// When the system ends the program it gives it a moment to save its settings, and none for boxes.
bool can_show_boxes() {
  return FxGuiIsInitialised() && !(IsShuttingDown() && platform::stop_requested());
}

void show_box(FxAlertKind kind, const std::string& text) {
  if (can_show_boxes()) return FxSysMessageBox(kind, text);
  std::fprintf(stderr, "%s\n", text.c_str());
}

void connect_boxes(OperatorSide& side) {
  side.show_alert = [](const std::string& text) { show_box(FxAlertKind::warning, text); };
  side.show_fatal = [](const std::string& text) {
    const Held nothing_goes_on(gui_timers_suspended);
    show_box(FxAlertKind::stop, text);
  };
  side.ask = [](const std::string& question, bool usual) {
    return can_show_boxes() ? FxSysQuestion(FxAlertKind::question, usual, question) : usual;
  };
  side.beep = FxBeep;
  side.has_modal_window = [] { return FxModalDepth() > 0; };
}

void connect_views(OperatorSide& side) {
  side.holds_up_output = [] { return ViewsHoldUpOutput() || PageInInfoDialog(); };
  side.shows_page = [](uint32_t page) { return IsPageInView(page) || PageInInfoDialog() == page; };
  side.view = [](ViewState state) {
    if (state == ViewState::preview_open) return IsPreviewViewOpen();
    return IsReductionRunning() && IsPreviewViewOpen() == (state == ViewState::reducing_preview);
  };
}

}  // namespace

void ConnectWindows() {
  OperatorSide& side = operator_side;
  connect_boxes(side);
  connect_views(side);
  side.show_monitor_text = side.show_screen_log = ShowMonitorText;
  side.reached = reached;
  side.changed = note_change;
  side.set_busy_indicator = SwitchBusyIndicator;
  side.pump = pump;
  side.sleep = [](int milliseconds) { FxSleepBriefly(milliseconds); };
  side.open_dial = OpenDial;
  side.update_dial = UpdateDial;
  side.close_dial = CloseDial;
  side.executive_page_setup = GetExecutivePreloadSetup;
  side.executive_job_ended = EndExecutive;
  on_icc_install = SetMenuLock;
}

}  // namespace rip
