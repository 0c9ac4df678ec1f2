// Starting and stopping the dialog kit, and the pump that keeps its windows alive. Main thread
// only.
#pragma once

#include <string>
#include <string_view>

namespace rip {

struct FxGuiParams {
  std::string icon = {};             // the picture that stands for the program's windows
  bool (*may_beep)() = nullptr;      // where missing, it may
  bool (*warnings_off)() = nullptr;  // silences the alerts and questions of manager_kit.h
  void (*modal_begin)() = nullptr;   // around each modal dialog, alert and file chooser
  void (*modal_end)() = nullptr;
  // Calls FxSleepBriefly for as long as the program's poll will have nothing to do.
  void (*modal_sleep)() = nullptr;
  // The desktop has gone, and the kit with it. The program ends when this returns.
  void (*display_lost)() = nullptr;
};

// After FpControlInit and FpLocaleInit. False when there is no display. Only programs that link
// rip_gui have it.
[[nodiscard]] bool FxGuiInit(FxGuiParams params = {});
// Closes every window, at any depth of dialogs, and saves their positions.
void FxGuiShutdown();
bool FxGuiIsInitialised();

// Lets the toolkit handle what has come, then delivers the events that it queued. False when there
// was nothing.
bool FxPumpMessage();
// Sleeps until the operator does something, at most for this long. The next pump delivers it.
void FxSleepBriefly(int milliseconds = 20);

// The pump with a guard, for callers that may be inside a handler.
bool FcControlPumpMessages();
bool FcControlPumpIfIdle();  // not inside another pump
bool FcControlIsPumping();

int FxModalDepth();
void FxBeep();

// A text of the program as the operator reads it.
std::string FxTextToDisplay(std::string_view text);

}  // namespace rip
