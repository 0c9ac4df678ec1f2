// The device that media is accounted for, the one that the menu is about, and whether any is busy.
#pragma once

#include <string>
#include <string_view>

#include "host/plugins/device_plugin.h"

namespace rip {

const std::string& GetCurrentDeviceName();
bool SetCurrentDevice(std::string_view name);  // false for one that is unknown
const std::string& GetMenuDeviceName();
void SelectMenuDevice(std::string_view name);  // not while output is busy

void BeginOutputBusy();
void EndOutputBusy();
int GetOutputBusyCount();

// Its plug-in, pointed at it. Null for one that has none, and while another is at work.
DevicePlugin* select_output_device(std::string_view name);
// All is unknown where the device does not answer.
LoadedMedia QueryLoadedMedia(std::string_view name, LoadedMedia known);

}  // namespace rip
