// Finding gradients that a job paints as many thin fills: not built, so no run is ever in progress.
#pragma once

namespace rip {

[[nodiscard]] inline bool end_vignette_run(int /*kind*/) {
  return true;
}
inline bool vignette_detection_active() {
  return false;
}
inline void vignette_discard_candidates() {}

}  // namespace rip
