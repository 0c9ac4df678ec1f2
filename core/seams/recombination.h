// Joining the plates of a pre-separated job into one page: not built, so never active.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip {

inline bool recombine_is_active() {
  return false;
}
inline bool recombine_is_intercepting() {
  return false;
}
inline bool recombine_colorant_is_current(std::string_view /*colorant*/) {
  return false;
}
inline void recombine_note_screen_number(int32_t /*screen*/) {}

// The number of the plate that the colour type's colours are captured for; -1 when they are not.
inline int recombine_separation_of(int /*color_type*/) {
  return -1;
}

}  // namespace rip
