// The Executive's window and its device.
#include "app/shell/windows/executive.h"

#include <algorithm>

#include "app/managers/page_setup_manager.h"
#include "app/managers/windows/list_choice.h"
#include "app/shell/heartbeat.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/operator_side.h"
#include "app/shell/windows/shell_window.h"
#include "app/shell/windows/views.h"
#include "core/devices/device_stubs.h"
#include "framework/gui/log.h"

namespace rip {
namespace {

using Exec = DeviceStubs<struct ExecutiveDevice>;

constexpr int32_t kLongestSleep = 200;  // a key ends it

enum class Phase { stopped, starting, waiting, executing, stopping };

struct ExecutiveWindow : ShellWindow {
  ExecutiveWindow();
  FcMenuElement *stop_item, *interrupt_item;
};

ExecutiveWindow* window = nullptr;
Phase phase = Phase::stopped;
std::string typed, page_setup;

// Should "quit" only go into a statement that is unfinished, the input ends behind it.
void StopExecutive() {
  if (IsPreviewViewOpen() || phase == Phase::stopped) return;
  if (phase == Phase::executing) RequestJobInterrupt();
  const bool has_job = CurrentJobSource() == kExecutiveSource;
  phase = has_job ? Phase::stopping : Phase::stopped;
  typed = " userdict begin quit\n";
  window->show(false);
  StopJobQueue(kExecutiveSource);
}

ExecutiveWindow::ExecutiveWindow() : ShellWindow("executive", {290, 470, 640, 225}) {
  FcMenuElement& bar = FcMenuBarCreate(*this);
  FcMenuElement& menu = FcMenuPopupCreate(bar, "x,,Executive");
  stop_item = &FcMenuCommandCreate(menu, "S,C-W,Stop Executive", StopExecutive);
  interrupt_item = &FcMenuCommandCreate(menu, "I,A-.,Interrupt", RequestJobInterrupt);
  add_edit_menu(bar);
  (*this)["text"].on_change = [](const FxControlEvent& line) {
    typed += std::get<std::string>(line.value);
  };
  on_close = StopExecutive;
}

void enter(Phase next) {
  if (phase == Phase::stopping) return;
  phase = next;
  ShellChanged(ShellChange::job_sources);
}

int32_t read_typed(device_entry*, int32_t, uint8_t* buffer, int32_t size) {
  if (phase == Phase::stopped) return Exec::accept(0);
  ClearInterruptRequest();  // it was for the statement before
  enter(Phase::waiting);
  while (typed.empty() && phase != Phase::stopping) {
    if (!WaitOnce(kLongestSleep)) return Exec::refuse(DeviceError::interrupt);
  }
  const size_t line = std::min(typed.find('\n'), typed.size() - 1) + 1;
  const size_t count = std::min({line, typed.size(), size_t(size)});
  std::copy_n(typed.begin(), count, buffer);
  typed.erase(0, count);
  enter(Phase::executing);
  return Exec::accept(int32_t(count));
}

int32_t write_answer(device_entry*, int32_t, const uint8_t* buffer, int32_t size) {
  if (window) FxLogAppend((*window)["text"], {reinterpret_cast<const char*>(buffer), size_t(size)});
  return Exec::accept(size);
}

constinit device_type executive_device_type = [] {
  device_type type = Exec::type(7, kDeviceWriteable | kDeviceSmallBuffer | kDeviceLineFlush);
  type.open_file = [](device_entry*, const char*, int32_t) { return Exec::accept(); };
  type.read_file = read_typed;
  type.write_file = write_answer;
  type.close_file = type.abort_file = [](device_entry*, int32_t) { return Exec::accept(); };
  return type;
}();

}  // namespace

void RegisterExecutiveDevice() {
  register_device_type(&executive_device_type);
}

void StartExecutive() {
  ListChoice choice = {.title = "Select Page Setup to Pre-load",
                       .button = "Select",
                       .items = UsablePageSetups(),
                       .selected = {0}};
  if (!RunListChoice(choice)) return;
  page_setup = choice.selected.empty() ? "" : choice.items[size_t(choice.selected[0])];
  if (!window) window = new ExecutiveWindow;
  phase = Phase::starting;
  typed.clear();
  window->show(true);
  FxLogClear((*window)["text"]);
  StartJobQueue(kExecutiveSource);
}

void EndExecutive() {
  phase = Phase::stopped;
  if (window) window->show(false);
  StopJobQueue(kExecutiveSource);
}

std::string GetExecutivePreloadSetup() {
  return page_setup;
}

void UpdateExecutiveMenus() {
  if (!window) return;
  FcMenuElementEnable(*window->stop_item, phase == Phase::waiting && !IsPreviewViewOpen());
  FcMenuElementEnable(*window->interrupt_item, phase == Phase::executing && !IsPreviewViewOpen());
}

}  // namespace rip
