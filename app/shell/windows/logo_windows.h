// The program's face: the start-up screen, which later is the Logo window, and the About box.
#pragma once

namespace rip {

void ShowStartupScreen();
// The About box takes its place for ten seconds.
void HideStartupScreen();

void ToggleLogo();
bool IsLogoShown();
void RunAboutBox();

}  // namespace rip
