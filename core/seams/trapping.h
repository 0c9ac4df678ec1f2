// Trapping: not built, so never active.
#pragma once

namespace rip {

struct bitmap_form;

inline bool trapping_is_active() {
  return false;
}
inline void trap_text_zone_begin(int /*kind*/) {}
inline void trap_text_zone_end() {}

// Whether a stencil that a cache would keep can be trapped.
inline bool trapping_accepts_form(const bitmap_form& /*form*/) {
  return true;
}

}  // namespace rip
