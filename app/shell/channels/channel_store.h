// The list of channels in its file.
#pragma once

#include <vector>

#include "app/shell/channels/input_channels.h"
#include "framework/config/config_resources.h"

namespace rip {

// The current list; where there is none the factory's, else a channel for each of the usual
// classes.
std::vector<InputChannelSettings> ReadChannelList(bool& is_current);
void WriteChannelList(const std::vector<InputChannelSettings>& list);

FwCfgResult ReadChannelTree(const FwCfgNode& root, std::vector<InputChannelSettings>& list);

}  // namespace rip
