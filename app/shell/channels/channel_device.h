// The devices through which jobs read channels and answer them.
//
// A job may mount one under a name of its own. That has a channel, for as long as it is mounted,
// once `ChannelClass` is set; the class's keys are its other parameters.
#pragma once

#include "core/devices/device.h"

namespace rip {

extern device_type channel_device_type;        // 15
extern device_type named_channel_device_type;  // 16: takes the names of files, and ignores them

// Codes of their ioctl. The first takes a FileNameParameter; the second converts that.
constexpr int32_t kChannelTakeFileName = 0, kChannelConvertFileName = 1;

// One for each channel of the operator's, and no others.
bool MountChannelDevices();

}  // namespace rip
