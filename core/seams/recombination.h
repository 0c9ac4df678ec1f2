// Joining the plates of a pre-separated job into one page: not built, so never active.
#pragma once

namespace rip {

inline bool recombine_is_active() {
  return false;
}
inline bool recombine_is_intercepting() {
  return false;
}  // active and not suspended
inline bool recombine_found_composite() {
  return false;
}
inline bool recombine_has_separations() {
  return false;
}
inline bool recombine_has_two_separations() {
  return false;
}

}  // namespace rip
