// The job of a channel, from its taking to its end. These wait for the plug-in.
#pragma once

#include <span>

#include "app/shell/channels/input_channels.h"
#include "core/devices/device.h"

namespace rip {

void TakeChannelJob(InputChannel& channel);
// The job that was taken is closed only here, when all its pages are safe. True when the channel's
// next job belongs to it.
bool EndChannelJob(InputChannel& channel, bool failed, bool without_page);

DeviceError OpenChannelJob(InputChannel& channel, int64_t modes);
DeviceError CloseChannelJob(InputChannel& channel, bool failed, int64_t modes);
DeviceError UpdateChannelParameters(InputChannel& channel, const std::vector<uint32_t>& values);

// `count` is 0 at the job's end.
DeviceError ReadChannelJob(InputChannel& channel, std::span<uint8_t> data, size_t& count);
DeviceError WriteChannelJob(InputChannel& channel, std::span<const uint8_t> data);

// Gives their time to the channels that are due, or to all; answers when the next one is.
int32_t ServeChannels(bool all);

}  // namespace rip
