// Procedures of a job that watch and replace painted objects: not built, so none is ever installed.
#pragma once

#include <cstdint>

namespace rip {

// The hooks' part of a graphics state.
struct gstate_hooks {
  uint8_t active = 0;  // 1: installed; 2: and unchanged since
  uint32_t serial = 0;
};

enum class HookAnswer {
  error = 301,
  not_taken = 1152,  // paint as usual
  taken = 1153,      // the hook dealt with the object
  replaced = 1156,
};

inline bool dl_hooks_active() {
  return false;
}
inline void dl_hooks_end() {}

}  // namespace rip
