// The main window: menus, tool buttons, busy indicators, the current device and the monitor.
#pragma once

#include <string_view>

#include "app/shell/operator_side.h"

namespace rip {

void CreateMainWindow();
void EnableMainMenus();  // when the interpreter has booted
void SetMenuLock(bool locked);

// Both may come before there is a window.
void ShowMonitorText(std::string_view text);
void SwitchBusyIndicator(BusyIndicator which, bool on);

}  // namespace rip
