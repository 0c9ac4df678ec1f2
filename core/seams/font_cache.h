// The cache of characters: not built, so there is nothing to let go of.
#pragma once

namespace rip {

// Empties it; true when memory was freed.
inline bool font_cache_purge() {
  return false;
}

}  // namespace rip
