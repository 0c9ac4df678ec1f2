// The progress of recombination: not built, so there is none to show.
#pragma once

namespace rip {

[[nodiscard]] inline bool recombine_progress_tick() {
  return true;
}

}  // namespace rip
