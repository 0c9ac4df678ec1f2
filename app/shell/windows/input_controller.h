// The Input Controller: the list of channels, and what can be done to them.
#pragma once

namespace rip {

void ToggleInputController();
bool InputControllerShown();
void ShowInputControllerAtStartup();  // if it was shown last time
void UpdateInputController();

}  // namespace rip
