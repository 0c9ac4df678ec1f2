// Trapping: not built, so never active.
#pragma once

namespace rip {

inline bool trapping_is_active() {
  return false;
}
inline void trap_text_zone_begin(int /*kind*/) {}
inline void trap_text_zone_end() {}

}  // namespace rip
