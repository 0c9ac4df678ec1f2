// Input Channel Edit.
#pragma once

#include "app/shell/channels/input_channels.h"

namespace rip {

// True when it was confirmed; only then have the settings changed.
bool RunChannelDialog(InputChannelSettings& settings, bool is_new);

}  // namespace rip
