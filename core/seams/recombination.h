// Joining the plates of a pre-separated job into one page: not built, so never active.
#pragma once

namespace rip {

inline bool recombine_is_active() {
  return false;
}

}  // namespace rip
