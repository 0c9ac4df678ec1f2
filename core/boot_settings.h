// What a program decides before the interpreter starts, and nothing can change afterwards.
#pragma once

#include <cstddef>

#include "memory/mm.h"

namespace rip {

struct BootSettings {
  MemoryConfiguration memory;
  size_t band_memory = size_t{8192} * 1024;       // bytes for the bands that are rendered at a time
  double dl_band_inches = 0.5;                    // the height of a display-list band
  size_t largest_character = size_t{768} * 1024;  // bytes of a stencil in the cache
  bool omit_hidden_fills = true;                  // only speed depends on it
};

// Those in force. No raster depends on them.
extern BootSettings boot_settings;

}  // namespace rip
