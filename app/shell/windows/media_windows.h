// The Media Monitor, which shows the current cassette, and the window of media saving.
#pragma once

namespace rip {

void ShowMediaMonitor();  // or not, as its settings say
void ToggleMediaMonitor();
bool IsMediaMonitorOpen();
void UpdateMediaMonitor();
void CloseMediaMonitor();

void ShowMediaSavingWindow();  // likewise
void ToggleMediaSavingWindow();
bool IsMediaSavingWindowOpen();
void UpdateMediaSavingWindow();

}  // namespace rip
