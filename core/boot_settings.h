// What a program decides before the interpreter starts, and nothing can change afterwards.
#pragma once

#include <cstddef>

#include "memory/mm.h"
#include "platform/process.h"

namespace rip {

struct BootSettings {
  MemoryConfiguration memory;
  size_t band_memory = size_t{8192} * 1024;       // bytes for the bands that are rendered at a time
  double dl_band_inches = 0.5;                    // the height of a display-list band
  size_t largest_character = size_t{768} * 1024;  // bytes of a stencil in the cache
  bool omit_hidden_fills = true;                  // only speed depends on it
  size_t workers = 0;  // threads that paint bands beside the interpreter's
};

// One for each core that the process may use. A single core gains nothing by them.
inline size_t workers_for_machine() {
  const size_t cores = platform::usable_cores();
  return cores > 1 ? cores : 0;
}

// Those in force. No raster depends on them.
extern BootSettings boot_settings;

}  // namespace rip
