// An input plug-in's side of the ring.
#include "plugins/support/channel_ring.h"

#include <algorithm>
#include <utility>

namespace rip::plugin {

std::span<uint8_t> ring_window(ChannelRing& ring, int64_t most) {
  ring.window = 0;
  if (!ring.buffer || ring.write < 0) return {};
  const int64_t limit = ring.read > ring.write ? ring.read : ring.size;
  ring.window = std::min(most, limit - ring.write);
  return {ring.buffer + ring.write, size_t(ring.window)};
}

bool ring_commit(ChannelRing& ring, int64_t count) {
  if (count > std::exchange(ring.window, 0) || !ring.buffer || ring.write < 0) return false;
  if (count == 0) return true;
  ring.write += count;
  if (ring.write == ring.size) {
    ring.write = 0;
    ring.end = ring.size;
  }
  if (ring.write == ring.read) ring.write = ChannelRing::kFull;
  return true;
}

}  // namespace rip::plugin
