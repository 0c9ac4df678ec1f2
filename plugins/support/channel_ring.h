// An input plug-in's side of the ring through which a job's bytes reach the program.
#pragma once

#include <cstdint>
#include <span>

#include "host/plugins/plugin.h"

namespace rip::plugin {

// Room in one piece, of at most so many bytes; none when the ring is full or absent.
std::span<uint8_t> ring_window(ChannelRing& ring, int64_t most);
// Hands over the first bytes of that window. False for more than it had.
bool ring_commit(ChannelRing& ring, int64_t count);

}  // namespace rip::plugin
