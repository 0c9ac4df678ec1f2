// The config device, from which the server loop reads the set-up of one job after the other. A job
// starts when its text is read, and has ended when the device is opened again.
#pragma once

#include <string>

#include "core/devices/device.h"

namespace rip {

extern device_type config_device_type;  // 5

// What a job sets here lasts only when it has left its save.
void KeepDeviceSettings();
void TakeBackDeviceSettings();
// `quit` has ended the job, and the server begins again with the boot job.
void ResetConfigDeviceOnQuit();

bool ConfigDeviceRunning();  // the boot job is through
bool ConfigJobIsRipConfiguration();
// Of the running job.
std::string CurrentJobName();
std::string CurrentPageSetupName();

}  // namespace rip
